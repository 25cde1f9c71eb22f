/*
 * Represents a picture as a canvas, or as no canvas when it is empty. Bytes enter through
 * `createFromBuffer`, which loads the canvas library only once their signature fits. Resizing and
 * cropping both copy a region onto a new canvas through `#draw`, so an existing image stays as it
 * is. An empty image encodes to an empty buffer.
 */
import type { Canvas } from '@napi-rs/canvas';
import { ElectronObject, electronModule } from '../electronObject.ts';
import { loadCanvas } from './canvas.ts';

type Supported = Pick<
  Electron.NativeImage,
  'isEmpty' | 'getSize' | 'getScaleFactors' | 'resize' | 'crop' | 'toPNG' | 'toJPEG' | 'toDataURL'
>;

/** Electron's `NativeImage`, for PNG and JPEG, which Electron reads on every platform. */
export class NativeImage extends ElectronObject implements Supported {
  #canvas: Canvas | undefined;

  constructor(canvas?: Canvas) {
    super();
    this.#canvas = canvas;
  }

  isEmpty(): boolean {
    return this.#canvas === undefined;
  }
  getSize(): Electron.Size {
    const { width = 0, height = 0 } = this.#canvas ?? {};
    return { width, height };
  }

  getScaleFactors(): number[] {
    return this.#canvas ? [1] : [];
  }

  /** If only one side is given, the other keeps the proportions. */
  resize({ width, height }: Electron.ResizeOptions): Electron.NativeImage {
    const own = this.getSize();
    // For a 400×200 image, a width of 100 gives a height of 100 * 200 / 400 = 50. With an empty
    // image this can yield NaN, so `#draw` must check for the canvas before it uses the size.
    const wanted = {
      width: width ?? Math.round(((height ?? own.height) * own.width) / own.height),
      height: height ?? Math.round(((width ?? own.width) * own.height) / own.width),
    };
    return this.#draw({ x: 0, y: 0, ...own }, wanted);
  }
  crop(part: Electron.Rectangle): Electron.NativeImage {
    return this.#draw(part, part);
  }

  toPNG(): Buffer {
    return this.#canvas?.toBuffer('image/png') ?? Buffer.alloc(0);
  }
  toJPEG(quality: number): Buffer {
    return this.#canvas?.toBuffer('image/jpeg', quality) ?? Buffer.alloc(0);
  }
  toDataURL(): string {
    return `data:image/png;base64,${this.toPNG().toString('base64')}`;
  }

  #draw({ x, y, width, height }: Electron.Rectangle, size: Electron.Size): Electron.NativeImage {
    if (!this.#canvas || size.width < 1 || size.height < 1) return real(new NativeImage());
    const canvas = loadCanvas().createCanvas(size.width, size.height);
    const context = canvas.getContext('2d');
    context.imageSmoothingQuality = 'high';
    context.drawImage(this.#canvas, x, y, width, height, 0, 0, size.width, size.height);
    return real(new NativeImage(canvas));
  }
}

/**
 * The class implements only part of Electron's interface, so the declared return types need this
 * cast.
 */
const real = (image: NativeImage) => image as unknown as Electron.NativeImage;

export const nativeImage = electronModule('nativeImage', {
  createEmpty: () => new NativeImage(),
  createFromBuffer(bytes: Buffer) {
    // Latin-1 turns each byte into one character, so the pattern compares raw bytes. Shorter or
    // other data gives an empty image.
    if (!/^(\x89PNG|\xff\xd8\xff)/.test(bytes.toString('latin1', 0, 4))) return new NativeImage();
    const { createCanvas, Image } = loadCanvas();
    const image = new Image();
    // Without a listener, an invalid picture would end the process.
    image.onerror = () => {};
    image.src = bytes;
    const { width, height } = image;
    if (width === 0 || height === 0) return new NativeImage();
    const canvas = createCanvas(width, height);
    canvas.getContext('2d').drawImage(image, 0, 0);
    return new NativeImage(canvas);
  },
});
