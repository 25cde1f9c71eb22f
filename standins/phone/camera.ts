import { createCanvas, loadImage } from '@napi-rs/canvas';
import jsQR from 'jsqr';

/** Pixels a module of a symbol of 37 modules. The decoder, like an eye, doesn't take to all dots alike. */
const FOCUS = [6, 4, 5, 7, 8];
const BLUR = 0.3;
const BORDER = 4;

/** Reads the QR code of an image file, an SVG among others. Undefined when there is none to read. */
export async function readQrCode(image: Buffer): Promise<string | undefined> {
  const picture = await loadImage(image);
  for (const module of FOCUS) {
    const side = 37 * module;
    const frame = side + 2 * BORDER * module;
    const view = createCanvas(frame, frame).getContext('2d');
    view.fillStyle = 'white';
    view.fillRect(0, 0, frame, frame);
    view.filter = `blur(${BLUR * module}px)`;
    view.drawImage(picture, BORDER * module, BORDER * module, side, side);
    const { data } = view.getImageData(0, 0, frame, frame);
    const code = jsQR.default(data, frame, frame, { inversionAttempts: 'dontInvert' });
    if (code) return code.data;
  }
}
