import { createCanvas, loadImage } from '@napi-rs/canvas';
import jsQR from 'jsqr';

/**
 * Pixels for each module of the code, in the order in which they are tried: the decoder doesn't read round dots
 * at every size.
 */
const FOCUS = [6, 4, 5, 7, 8];
const BLUR = 0.3;
const BORDER = 4;

/** Reads the QR code in an image file, such as an SVG. Undefined if none is found. */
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
