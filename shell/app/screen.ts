/*
 * Describes the displays from the settings in `app.run`, not from real hardware. Each query builds
 * the list anew, with the primary display first, and `displayOf` picks one from it by overlapping
 * area.
 */
import { ElectronObject } from '../electronObject.ts';
import { app } from './app.ts';

type Supported = Pick<
  Electron.Screen,
  'getAllDisplays' | 'getPrimaryDisplay' | 'getDisplayMatching' | 'getCursorScreenPoint'
>;

/** Electron's `screen`. */
class Screen extends ElectronObject implements Supported {
  cursor: Electron.Point = { x: 0, y: 0 };

  getAllDisplays(): Electron.Display[] {
    if (!app.isReady()) throw new Error("The 'screen' module can't be used before app is ready");
    return displays();
  }
  getPrimaryDisplay(): Electron.Display {
    // Goes through `getAllDisplays`, so it also throws before the application is ready.
    // `getDisplayMatching` has no such check.
    return this.getAllDisplays()[0] as Electron.Display;
  }
  getDisplayMatching(rectangle: Electron.Rectangle): Electron.Display {
    return displayOf(rectangle);
  }
  getCursorScreenPoint(): Electron.Point {
    return this.cursor;
  }
}

function displays(): Electron.Display[] {
  const { screen, furtherDisplays } = app.run;
  // The primary display lies at the origin and gets id 1, and the further ones count on from 2 in
  // their given order.
  return [{ x: 0, y: 0, ...screen }, ...furtherDisplays].map((bounds, n) => display(n + 1, bounds));
}

/** The display that contains most of a rectangle. */
export function displayOf(rectangle: Electron.Rectangle): Electron.Display {
  const shown = ({ bounds }: Electron.Display) => overlap(bounds, rectangle);
  // Only a larger area replaces the best so far, so on a tie the earlier display wins, and a
  // rectangle outside all displays gets the primary one.
  return displays().reduce((best, next) => (shown(next) > shown(best) ? next : best));
}

function display(id: number, bounds: Electron.Rectangle): Electron.Display {
  const { width, height } = bounds;
  const known = {
    id,
    bounds,
    workArea: bounds,
    size: { width, height },
    workAreaSize: { width, height },
  };
  return { ...known, scaleFactor: 1, rotation: 0, internal: false } as Electron.Display;
}

function overlap(a: Electron.Rectangle, b: Electron.Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // Each side is limited to 0 before multiplying. Otherwise rectangles apart in both directions,
  // say by 10 and 20, would give -10 × -20 = 200 and seem to overlap.
  return Math.max(0, width) * Math.max(0, height);
}

export const screen = new Screen();
