import { encodeQrCodewords, MAX_QR_VERSION, type QrErrorCorrectionLevel } from './qrCodewords.ts';

interface QrMatrixOptions {
  ecLevel?: QrErrorCorrectionLevel;
  /** The number of a mask, 0 to 7. By default the one that makes the symbol easiest to read. */
  maskPattern?: number;
  minVersion?: number;
}

/** The bits of the error correction levels in the format information. */
const LEVEL_INDICATOR: Record<QrErrorCorrectionLevel, number> = { L: 1, M: 0, Q: 3, H: 2 };

const G15 = 0x537;
const G15_MASK = 0x5412;
const G18 = 0x1f25;

/** Whether a mask inverts the data module at row i and column j. */
const MASKS: readonly ((i: number, j: number) => boolean)[] = [
  (i, j) => (i + j) % 2 === 0,
  (i) => i % 2 === 0,
  (_, j) => j % 3 === 0,
  (i, j) => (i + j) % 3 === 0,
  (i, j) => (Math.floor(i / 2) + Math.floor(j / 3)) % 2 === 0,
  (i, j) => ((i * j) % 2) + ((i * j) % 3) === 0,
  (i, j) => (((i * j) % 2) + ((i * j) % 3)) % 2 === 0,
  (i, j) => (((i * j) % 3) + ((i + j) % 2)) % 2 === 0,
];

/**
 * Encodes the text as the smallest QR code that holds it. Returns its modules by row and column, true for dark
 * ones.
 */
export function generateQrMatrix(text: string, options: QrMatrixOptions = {}): boolean[][] {
  const { ecLevel = 'M', maskPattern, minVersion = 1 } = options;
  if (maskPattern !== undefined) checkInteger('maskPattern', maskPattern, 0, MASKS.length - 1);
  checkMinVersion(minVersion);
  const { version, codewords } = encodeQrCodewords(text, ecLevel, minVersion);
  const symbol = new QrSymbol(version);
  symbol.drawInformation(0, 0, false);
  symbol.placeData(codewords);
  const mask = maskPattern ?? symbol.findBestMask();
  symbol.applyMask(mask);
  const format = withBch((LEVEL_INDICATOR[ecLevel] << 3) | mask, G15) ^ G15_MASK;
  symbol.drawInformation(format, withBch(version, G18), true);
  return symbol.toRows();
}

export function checkMinVersion(minVersion: number): void {
  checkInteger('minVersion', minVersion, 1, MAX_QR_VERSION);
}

function checkInteger(name: string, value: number, min: number, max: number): void {
  if (Number.isInteger(value) && value >= min && value <= max) return;
  throw new Error(`Invalid QR ${name}: ${value} (must be an integer in ${min}..${max})`);
}

const LIGHT = 0;
const DARK = 1;
const UNSET = 2;

class QrSymbol {
  readonly #version: number;
  readonly #size: number;
  #modules: Uint8Array;
  /** Marks the data modules, which a mask may invert. */
  readonly #isData: Uint8Array;

  constructor(version: number) {
    this.#version = version;
    this.#size = 4 * version + 17;
    this.#modules = new Uint8Array(this.#size ** 2).fill(UNSET);
    this.#isData = new Uint8Array(this.#size ** 2);
    const far = this.#size - 4;
    this.#drawFinder(3, 3);
    this.#drawFinder(3, far);
    this.#drawFinder(far, 3);
    this.#drawAlignments();
    this.#drawTiming();
  }

  /** Draws the format and version information. Zeros reserve its modules while the masks are compared. */
  drawInformation(format: number, version: number, darkModule: boolean): void {
    const last = this.#size - 1;
    for (let bit = 0; bit < 15; bit++) {
      const dark = (format >> bit) & 1;
      // Both copies skip row and column 6, which hold the timing patterns.
      const near = bit < 6 ? bit : bit + 1;
      this.#set(bit < 8 ? near : last - 14 + bit, 8, dark);
      this.#set(8, bit < 8 ? last - bit : bit === 8 ? 7 : 14 - bit, dark);
    }
    this.#set(this.#size - 8, 8, darkModule ? DARK : LIGHT);
    if (this.#version < 7) return;
    for (let bit = 0; bit < 18; bit++) {
      const dark = (version >> bit) & 1;
      const near = Math.floor(bit / 3);
      const far = this.#size - 11 + (bit % 3);
      this.#set(near, far, dark);
      this.#set(far, near, dark);
    }
  }

  /**
   * Draws the codewords into the free modules, in columns of two from the right, alternately upward and
   * downward.
   */
  placeData(codewords: Uint8Array): void {
    let bit = 0;
    let upward = true;
    for (let right = this.#size - 1; right > 0; right -= 2) {
      if (right === 6) right--;
      for (let step = 0; step < this.#size; step++) {
        const row = upward ? this.#size - 1 - step : step;
        for (let at = row * this.#size + right, last = at - 1; at >= last; at--) {
          if (this.#modules[at] !== UNSET) continue;
          const codeword = codewords[bit >> 3] ?? 0;
          this.#modules[at] = (codeword >> (7 - (bit & 7))) & 1;
          this.#isData[at] = 1;
          bit++;
        }
      }
      upward = !upward;
    }
  }

  findBestMask(): number {
    const penalties = MASKS.map((_, mask) => penaltyOf(this.#masked(mask), this.#size));
    return penalties.indexOf(Math.min(...penalties));
  }

  applyMask(mask: number): void {
    this.#modules = this.#masked(mask);
  }

  #masked(mask: number): Uint8Array {
    const inverts = MASKS[mask]!;
    const modules = this.#modules.slice();
    for (let row = 0, at = 0; row < this.#size; row++) {
      for (let column = 0; column < this.#size; column++, at++) {
        if (this.#isData[at] && inverts(row, column)) modules[at]! ^= 1;
      }
    }
    return modules;
  }

  toRows(): boolean[][] {
    return Array.from({ length: this.#size }, (_, row) =>
      Array.from(
        this.#modules.subarray(row * this.#size, (row + 1) * this.#size),
        (module) => module === DARK,
      ),
    );
  }

  #set(row: number, column: number, module: number): void {
    this.#modules[row * this.#size + column] = module;
  }

  /** Draws a finder pattern and its light border, where that lies within the symbol. */
  #drawFinder(centreRow: number, centreColumn: number): void {
    for (let y = -4; y <= 4; y++) {
      for (let x = -4; x <= 4; x++) {
        const row = centreRow + y;
        const column = centreColumn + x;
        if (Math.min(row, column) < 0 || Math.max(row, column) >= this.#size) continue;
        const ring = Math.max(Math.abs(x), Math.abs(y));
        this.#set(row, column, ring === 2 || ring === 4 ? LIGHT : DARK);
      }
    }
  }

  #drawAlignments(): void {
    const positions = alignmentPositions(this.#version);
    for (const centreRow of positions) {
      for (const centreColumn of positions) {
        if (this.#modules[centreRow * this.#size + centreColumn] !== UNSET) continue;
        for (let y = -2; y <= 2; y++) {
          for (let x = -2; x <= 2; x++) {
            const ring = Math.max(Math.abs(x), Math.abs(y));
            this.#set(centreRow + y, centreColumn + x, ring === 1 ? LIGHT : DARK);
          }
        }
      }
    }
  }

  #drawTiming(): void {
    for (let i = 8; i < this.#size - 8; i++) {
      const module = i % 2 === 0 ? DARK : LIGHT;
      if (this.#modules[6 * this.#size + i] === UNSET) this.#set(6, i, module);
      if (this.#modules[i * this.#size + 6] === UNSET) this.#set(i, 6, module);
    }
  }
}

/** The positions from the standard's table. They are evenly spaced from the far edge, except for version 32. */
function alignmentPositions(version: number): number[] {
  if (version === 1) return [];
  const count = Math.floor(version / 7) + 2;
  const step = version === 32 ? 26 : 2 * Math.ceil((2 * version + 2) / (count - 1));
  const last = 4 * version + 10;
  return [6, ...Array.from({ length: count - 1 }, (_, i) => last - (count - 2 - i) * step)];
}

/** Appends the BCH check bits to the value. */
function withBch(value: number, generator: number): number {
  const degree = 31 - Math.clz32(generator);
  let remainder = value << degree;
  while (remainder >> degree) {
    remainder ^= generator << (Math.clz32(generator) - Math.clz32(remainder));
  }
  return (value << degree) | remainder;
}

/**
 * The standard's penalty for a masked symbol: for long runs, blocks of one colour, patterns that look like
 * finders, and an imbalance of the colours.
 */
function penaltyOf(modules: Uint8Array, size: number): number {
  let penalty = 0;
  for (let i = 0; i < size; i++) {
    penalty += linePenalty(modules, size, i * size, 1) + linePenalty(modules, size, i, size);
  }
  for (let row = 0; row < size - 1; row++) {
    for (let at = row * size, last = at + size - 1; at < last; at++) {
      const below = at + size;
      const dark = modules[at]! + modules[at + 1]! + modules[below]! + modules[below + 1]!;
      if (dark === 0 || dark === 4) penalty += 3;
    }
  }
  const dark = modules.reduce((sum, module) => sum + module, 0);
  const imbalance = Math.abs(20 * dark - 10 * modules.length) / modules.length;
  return penalty + 10 * Math.floor(imbalance);
}

const FINDER_THEN_LIGHT = 0b10111010000;
const LIGHT_THEN_FINDER = 0b00001011101;

function linePenalty(modules: Uint8Array, size: number, start: number, step: number): number {
  let penalty = 0;
  let run = 0;
  let previous = UNSET;
  let window = 0;
  for (let i = 0, at = start; i < size; i++, at += step) {
    const module = modules[at]!;
    run = module === previous ? run + 1 : 1;
    previous = module;
    if (run === 5) penalty += 3;
    else if (run > 5) penalty++;
    window = ((window << 1) | module) & 0x7ff;
    if (i >= 10 && (window === FINDER_THEN_LIGHT || window === LIGHT_THEN_FINDER)) penalty += 40;
  }
  return penalty;
}
