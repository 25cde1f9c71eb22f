import type { QrErrorCorrectionLevel } from './qrCodewords.ts';
import { checkMinVersion, generateQrMatrix } from './qrMatrix.ts';

interface QrSvgOptions {
  /** Width and height of the image in pixels. */
  size?: number;
  /** Width of the margin on each side, in modules. */
  quietZone?: number;
  minVersion?: number;
  centerPasskeyIcon?: boolean;
  ecLevel?: QrErrorCorrectionLevel;
}

/** The smallest version whose error correction makes up for the modules under the icon. */
const MIN_VERSION_WITH_ICON = 5;
const FINDER = 7;
const CUTOUT = 11;
const ICON = 10;
/** The SVG path of a person with a key, in a box of 24 by 24. */
const PASSKEY_ICON =
  'M9 3a4 4 0 1 0 0 8 4 4 0 0 0 0-8z' +
  'M1 20v-2.5C1 14.5 5.5 13 9 13c1.5 0 3.1.3 4.5.8A5 5 0 0 0 16 17.5V20z' +
  'M18.5 8.5a3.75 3.75 0 0 0-1.5 7.2V21l1.5 1.5 2.2-2.2-1.3-1.4 1.3-1.4-1.2-1.2a3.75 3.75 0 0 0-1-7.8z' +
  'm0 2a1.2 1.2 0 1 1 0 2.4 1.2 1.2 0 0 1 0-2.4z';

/** Renders the text as a QR code of round dots, by default with a passkey icon in its middle. */
export function renderQrSvg(text: string, options: QrSvgOptions = {}): string {
  const { size = 240, quietZone = 0, minVersion = 1, centerPasskeyIcon = true } = options;
  const { ecLevel = 'M' } = options;
  if (!(size > 0 && Number.isFinite(size))) {
    throw new Error(`Invalid QR size: ${size} (must be a positive number)`);
  }
  if (!(Number.isInteger(quietZone) && quietZone >= 0)) {
    throw new Error(`Invalid QR quietZone: ${quietZone} (must be a non-negative integer)`);
  }
  checkMinVersion(minVersion);
  if (centerPasskeyIcon && ecLevel === 'L') {
    throw new Error('Center passkey icon requires error correction level M, Q, or H');
  }
  const matrix = generateQrMatrix(text, {
    ecLevel,
    minVersion: centerPasskeyIcon ? Math.max(minVersion, MIN_VERSION_WITH_ICON) : minVersion,
  });
  const modules = matrix.length;
  const area = modules + 2 * quietZone;
  const far = modules - FINDER;
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${area} ${area}" role="img" aria-label="Passkey QR code">`,
    square(0, 0, area, '#ffffff'),
    `<g fill="#000000">${dots(matrix, quietZone, centerPasskeyIcon)}</g>`,
    finder(quietZone, quietZone),
    finder(quietZone + far, quietZone),
    finder(quietZone, quietZone + far),
    centerPasskeyIcon ? icon(modules, quietZone) : '',
    '</svg>',
  ].join('');
}

function dots(matrix: boolean[][], quietZone: number, withIcon: boolean): string {
  const last = matrix.length - 1;
  const cutout = cutoutStart(matrix.length);
  const inCutout = (i: number) => withIcon && i >= cutout && i < cutout + CUTOUT;
  // The finders and their borders cover 8 modules from each corner except the bottom right one.
  const inFinder = (row: number, column: number) =>
    (row <= FINDER && Math.min(column, last - column) <= FINDER) ||
    (last - row <= FINDER && column <= FINDER);
  let circles = '';
  matrix.forEach((modules, row) => {
    modules.forEach((dark, column) => {
      if (!dark || inFinder(row, column) || (inCutout(row) && inCutout(column))) return;
      const [x, y] = [column, row].map((at) => (at + quietZone + 0.5).toFixed(1));
      circles += `<circle cx="${x}" cy="${y}" r="0.4"/>`;
    });
  });
  return circles;
}

function finder(x: number, y: number): string {
  return (
    square(x, y, FINDER, '#000000', 1) +
    square(x + 1, y + 1, FINDER - 2, '#ffffff', 1) +
    square(x + 2, y + 2, FINDER - 4, '#000000', 1)
  );
}

function icon(modules: number, quietZone: number): string {
  const start = quietZone + cutoutStart(modules);
  // The cutout has an odd number of modules and the icon an even one, so the icon starts half a module further
  // in.
  const at = quietZone + (modules - ICON) / 2;
  const scale = (ICON / 24).toFixed(6);
  return `${square(start, start, CUTOUT, '#ffffff')}<path transform="translate(${at} ${at}) scale(${scale})" fill="#000000" fill-rule="evenodd" d="${PASSKEY_ICON}"/>`;
}

function cutoutStart(modules: number): number {
  return Math.floor((modules - ICON) / 2);
}

function square(x: number, y: number, size: number, fill: string, radius?: number): string {
  const corners = radius ? ` rx="${radius}"` : '';
  return `<rect x="${x}" y="${y}" width="${size}" height="${size}"${corners} fill="${fill}"/>`;
}
