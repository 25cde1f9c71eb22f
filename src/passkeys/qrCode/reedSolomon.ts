/** Powers of 2 in GF(256) over x^8 + x^4 + x^3 + x^2 + 1, twice, so that a sum of two logarithms fits. */
const EXP_TABLE = new Uint8Array(510);
const LOG_TABLE = new Uint8Array(256);
for (let power = 0, value = 1; power < 255; power++) {
  EXP_TABLE[power] = EXP_TABLE[power + 255] = value;
  LOG_TABLE[value] = power;
  value = (value << 1) ^ (value & 0x80 ? 0x11d : 0);
}

function multiply(a: number, b: number): number {
  return a && b ? EXP_TABLE[LOG_TABLE[a]! + LOG_TABLE[b]!]! : 0;
}

/**
 * The generator polynomial: the product of (x - 2^i) for i below the degree, highest power first, without the
 * leading 1.
 */
export function generatorPolynomial(degree: number): Uint8Array {
  const factors = new Uint8Array(degree);
  factors[degree - 1] = 1;
  for (let i = 0; i < degree; i++) {
    for (let j = 0; j < degree; j++) {
      factors[j] = multiply(factors[j]!, EXP_TABLE[i]!) ^ (factors[j + 1] ?? 0);
    }
  }
  return factors;
}

/**
 * The error correction codewords: the remainder of the data, shifted by the generator's degree, divided by the
 * generator.
 */
export function errorCorrectionCodewords(data: Uint8Array, generator: Uint8Array): Uint8Array {
  const { length } = generator;
  const remainder = new Uint8Array(length);
  for (const codeword of data) {
    const factor = codeword ^ remainder[0]!;
    remainder.copyWithin(0, 1);
    remainder[length - 1] = 0;
    for (let i = 0; i < length; i++) remainder[i]! ^= multiply(generator[i]!, factor);
  }
  return remainder;
}
