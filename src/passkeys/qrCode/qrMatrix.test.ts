import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create } from 'qrcode';
import { encodeQrCodewords, type QrErrorCorrectionLevel } from './qrCodewords.ts';
import { generateQrMatrix } from './qrMatrix.ts';

const levels: QrErrorCorrectionLevel[] = ['L', 'M', 'Q', 'H'];
const uri = `FIDO:/${'0123456789'.repeat(17).slice(0, 168)}`;
const versionOf = (matrix: boolean[][]) => (matrix.length - 17) / 4;

test("the standard's example gives the standard's codewords", () => {
  const { codewords } = encodeQrCodewords('01234567', 'M', 1);
  assert.equal(
    Buffer.from(codewords).toString('hex'),
    '10200c566180ec11ec11ec11ec11ec11a524d4c1ed36c7872c55',
  );
});

test('every version and level agrees with an independent encoder', () => {
  for (let version = 1; version <= 40; version++) {
    for (const [i, errorCorrectionLevel] of levels.entries()) {
      const maskPattern = (version + 3 * i) % 8;
      const { modules } = create([{ data: 'Grüße', mode: 'byte' }], {
        errorCorrectionLevel,
        version,
        maskPattern,
      });
      const matrix = generateQrMatrix('Grüße', {
        ecLevel: errorCorrectionLevel,
        minVersion: version,
        maskPattern,
      });
      const same = Buffer.from(matrix.flat().map(Number)).equals(modules.data);
      assert.ok(same, `version ${version}, level ${errorCorrectionLevel}`);
    }
  }
});

test('digits at the end of a text are packed as digits', () => {
  const versions: [string, QrErrorCorrectionLevel, number][] = [
    ['', 'M', 1],
    [uri, 'M', 5],
    [uri, 'Q', 7],
    [uri, 'H', 8],
    // With fewer digits, or digits elsewhere, the whole text is encoded as bytes.
    [`${'a'.repeat(4)}${'1'.repeat(11)}`, 'M', 2],
    [`${'a'.repeat(4)}${'1'.repeat(12)}`, 'M', 1],
    [`a1${'a'.repeat(2)}${'1'.repeat(12)}`, 'M', 2],
    ['1'.repeat(7089), 'L', 40],
  ];
  for (const [text, ecLevel, version] of versions) {
    assert.equal(versionOf(generateQrMatrix(text, { ecLevel })), version, text);
  }
  assert.equal(versionOf(generateQrMatrix('short', { minVersion: 10 })), 10);
});

test('the mask is the one that scores lowest', () => {
  // Expected masks, computed independently by the rules of the standard.
  const masks: [string, QrErrorCorrectionLevel, number][] = [
    ['Text number 0', 'L', 0],
    ['xText number 1', 'M', 4],
    ['xxText number 4', 'Q', 4],
    ['xxxxxxxText number 49', 'H', 2],
  ];
  for (const [text, ecLevel, maskPattern] of masks) {
    const forced = generateQrMatrix(text, { ecLevel, maskPattern });
    assert.deepEqual(generateQrMatrix(text, { ecLevel }), forced);
  }
});

test('texts that are too long and invalid options of a QR code are refused', () => {
  const refused: [string, Parameters<typeof generateQrMatrix>[1], string][] = [
    ['', { maskPattern: 8 }, 'Invalid QR maskPattern: 8 (must be an integer in 0..7)'],
    ['', { minVersion: 2.5 }, 'Invalid QR minVersion: 2.5 (must be an integer in 1..40)'],
    ['', { minVersion: 41 }, 'Invalid QR minVersion: 41 (must be an integer in 1..40)'],
    ['1'.repeat(7090), { ecLevel: 'L' }, 'Data too long for QR code'],
  ];
  for (const [text, options, message] of refused) {
    assert.throws(() => generateQrMatrix(text, options), { message });
  }
});
