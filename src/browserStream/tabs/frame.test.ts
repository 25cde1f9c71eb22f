/*
 * Checks the encoding of bounded screenshots, and the reading of JPEG sizes, with fake images.
 * Their bytes hold little more than a start marker and one frame header, so the encoder learns its
 * sizes through the real parser. An image and those resized from it note their qualities in one
 * shared list, which shows how many attempts a case took.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NativeImage, Size } from 'electron';
import { encodeBoundedJpeg } from './frame.ts';
import { parseJpegDimensions } from './jpeg.ts';

const word = (value: number) => [value >> 8, value & 255];
/**
 * The length counts its own two bytes: 8 + 3 for a single component makes 11.
 */
const frameHeader = ({ width, height }: Size, length = 11) => [
  0xff,
  0xc0,
  ...word(length),
  8,
  ...word(height),
  ...word(width),
  1,
  0,
  0,
  0,
];
const jpegOf = (size: Size) => Buffer.from([0xff, 0xd8, ...frameHeader(size)]);

interface Kind {
  /** Pixels for each unit of the image's size: as it reports, as it really has, and after a resize. */
  told?: number;
  real?: number;
  resized?: number;
  bytes?: number;
}

function picture(size: Size, { told = 1, real = told, resized = 1, bytes = 0 }: Kind) {
  const encoded: number[] = [];
  const image = ({ width, height }: Size, pixels: number): Partial<NativeImage> => ({
    getSize: () => ({ width, height }),
    getScaleFactors: () => [told],
    resize: (to) => image(to as Size, resized) as NativeImage,
    toJPEG(quality) {
      encoded.push(quality);
      const jpeg = jpegOf({ width: width * pixels, height: height * pixels });
      // The padding halves at quality 50: 10 MiB become 5 MiB.
      return Buffer.concat([jpeg, Buffer.alloc(quality > 50 ? bytes : bytes / 2)]);
    },
  });
  return { image: image(size, real) as NativeImage, encoded };
}

test('a screenshot is made to fit its limits, and encoded no more often than needed', () => {
  const hd = { width: 1920, height: 1080 };
  const MIB = 1024 ** 2;
  // Where a resized image still has 2 pixels per unit, 1920 x 1080 comes out as 3840 x 2160, so
  // the next resize asks for 960 x 540. For the 4000 x 10 strip, 10 * 1920 / 4000 = 4.8 is rounded
  // down to 4.
  const cases: [Size, Kind, [number, number]?, ...number[]][] = [
    [{ width: 1280, height: 800 }, {}, [1280, 800], 80],
    [hd, { told: 2 }, [1920, 1080], 80],
    [hd, { real: 2 }, [1920, 1080], 80, 80],
    [hd, { told: 2, resized: 2 }, [1920, 1080], 80, 80],
    [{ width: 4000, height: 10 }, {}, [1920, 4], 80],
    [{ width: 10, height: 9999 }, {}, [1, 1080], 80],
    [hd, { bytes: 10 * MIB }, [1920, 1080], 80, 50],
    [hd, { bytes: 20 * MIB }, undefined, 80, 50],
  ];
  for (const [size, kind, expected, ...qualities] of cases) {
    const { image, encoded } = picture(size, kind);
    const frame = encodeBoundedJpeg(image, hd);
    assert.deepEqual(frame && [frame.widthPx, frame.heightPx], expected);
    assert.deepEqual(encoded, qualities);
  }
});

test('the size of a JPEG is read from its first frame header', () => {
  const size = { width: 300, height: 2 };
  const read = (...bytes: number[]) => parseJpegDimensions(Buffer.from([0xff, 0xd8, ...bytes]));
  const comment = [0xff, 0xfe, 0, 3, 7];
  assert.deepEqual(read(...comment, 0xff, ...frameHeader(size)), { widthPx: 300, heightPx: 2 });
  // Among these are an end marker before the header, lengths below 2 or past the data, and a
  // length of 10 that doesn't match one component.
  const bad = [
    [],
    [0xff],
    [0],
    [0xff, 0xd9, ...frameHeader(size)],
    [0xff, 0xfe, 0, 1],
    [0xff, 0xfe, 0, 9],
    frameHeader(size, 10),
    frameHeader({ width: 0, height: 2 }),
    frameHeader(size).slice(0, 9),
  ];
  for (const bytes of bad) assert.equal(read(...bytes), undefined, String(bytes));
});
