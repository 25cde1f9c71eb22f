/** The part of the package `qrcode` that tests and benchmarks compare our encoder with. */
declare module 'qrcode' {
  interface Segment {
    data: string;
    mode: 'byte' | 'numeric';
  }
  interface Options {
    errorCorrectionLevel?: 'L' | 'M' | 'Q' | 'H';
    version?: number;
    maskPattern?: number;
  }
  export function create(
    segments: Segment[],
    options: Options,
  ): { version: number; modules: { size: number; data: Uint8Array } };
}
