import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readQrCode } from '../../../standins/phone/camera.ts';
import { generateCableQrSession } from '../phone/qrSession.ts';
import { renderQrSvg } from './qrSvg.ts';

const dots = (svg: string) =>
  Array.from(svg.matchAll(/<circle cx="([\d.]+)" cy="([\d.]+)" r="0.4"\/>/g), ([, x, y]) => [
    Number(x),
    Number(y),
  ]);

test('a phone can read the QR code in spite of the icon', async () => {
  const { qrUri } = generateCableQrSession();
  const svg = renderQrSvg(qrUri);
  assert.match(svg, /^<svg [^>]*width="240" height="240" viewBox="0 0 37 37" role="img"/);
  assert.equal(await readQrCode(Buffer.from(svg)), qrUri);
});

test("the QR code's dots leave the finders and the icon free", () => {
  const drawn = dots(renderQrSvg('x'));
  const free = drawn.filter(([x = 0, y = 0]) => {
    const corner = (x < 8 && (y < 8 || y > 29)) || (x > 29 && y < 8);
    return corner || (x > 13 && x < 24 && y > 13 && y < 24);
  });
  assert.deepEqual(free, []);
  // This module beside the lower finder is always dark.
  assert.ok(drawn.some(([x, y]) => x === 8.5 && y === 29.5));
  const moved = dots(renderQrSvg('x', { quietZone: 4 }));
  assert.deepEqual(
    moved,
    drawn.map((dot) => dot.map((at) => at + 4)),
  );
});

test('invalid options of a QR image are refused', () => {
  const refused: [Parameters<typeof renderQrSvg>[1], string][] = [
    [{ size: 0 }, 'Invalid QR size: 0 (must be a positive number)'],
    [{ size: Infinity }, 'Invalid QR size: Infinity (must be a positive number)'],
    [{ quietZone: 0.5 }, 'Invalid QR quietZone: 0.5 (must be a non-negative integer)'],
    [{ minVersion: 0 }, 'Invalid QR minVersion: 0 (must be an integer in 1..40)'],
    [{ ecLevel: 'L' }, 'Center passkey icon requires error correction level M, Q, or H'],
  ];
  for (const [options, message] of refused) {
    assert.throws(() => renderQrSvg('x', options), { message });
  }
  assert.match(renderQrSvg('', { ecLevel: 'L', centerPasskeyIcon: false }), /viewBox="0 0 21 21"/);
});
