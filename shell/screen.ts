/*
 * Answers questions about displays from two public fields, a list of displays and a cursor
 * position. The list is filled with one display from the run's settings when it is first needed,
 * and the lookups of displays go through that step, so they also fail before the application is
 * ready.
 */
import { app } from './app.ts';
import { Offered } from './offered.ts';

type Offers = Pick<
  Electron.Screen,
  'getAllDisplays' | 'getPrimaryDisplay' | 'getDisplayMatching' | 'getCursorScreenPoint'
>;

/** The displays of the run. The first one is the primary display. */
class Screen extends Offered implements Offers {
  displays: Electron.Display[] = [];
  cursor: Electron.Point = { x: 0, y: 0 };

  getAllDisplays(): Electron.Display[] {
    if (!app.isReady()) throw new Error("The 'screen' module can't be used before app is ready");
    if (this.displays.length === 0) this.displays = [display(1, { x: 0, y: 0, ...app.run.screen })];
    return this.displays;
  }
  getPrimaryDisplay(): Electron.Display {
    return this.getAllDisplays()[0] as Electron.Display;
  }
  getDisplayMatching(rectangle: Electron.Rectangle): Electron.Display {
    const shown = ({ bounds }: Electron.Display) => overlap(bounds, rectangle);
    // A tie keeps the earlier display, so a rectangle that touches none gets the primary one.
    return this.getAllDisplays().reduce((best, next) => (shown(next) > shown(best) ? next : best));
  }
  getCursorScreenPoint(): Electron.Point {
    return this.cursor;
  }
}

export function display(id: number, bounds: Electron.Rectangle, scaleFactor = 1): Electron.Display {
  const { width, height } = bounds;
  const known = {
    id,
    bounds,
    workArea: bounds,
    size: { width, height },
    workAreaSize: { width, height },
  };
  return { ...known, scaleFactor, rotation: 0, internal: false } as Electron.Display;
}

function overlap(a: Electron.Rectangle, b: Electron.Rectangle): number {
  // A gap gives a negative length. Without the clamp below, gaps of -50 on both axes would
  // multiply to an overlap of 2500.
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

export const screen = new Screen();
