/*
 * Measures how long a viewer's screenshot of a real tab takes, and how many captures and JPEG
 * encodings it costs. The page's capture method is wrapped to count its calls, and so is the
 * encoder of each image it returns. Opening the shell and the tab is not timed.
 */
import type { NativeImage } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';
import { BrowserViewerTabSnapshotController } from './tabSnapshot.ts';

const FRAMES = 50;

/** Time that a screenshot for a viewer takes. */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  const undo: (() => void)[] = [];
  const tabs = openTabWindow({ after: (step) => undo.push(step as () => void) });
  const { registry, controller, acquire } = tabs;
  const { tabKey, guest } = await acquire('builtin-browser:root:a');
  registry.setAgentStepActive(tabKey, true);
  let [captures, encodings] = [0, 0];
  // Bound before it is replaced, or the wrapper would call itself.
  const capturePage = guest.capturePage.bind(guest);
  guest.capturePage = async (...args) => {
    captures++;
    const image: NativeImage = await capturePage(...args);
    const toJPEG = image.toJPEG.bind(image);
    image.toJPEG = (quality) => {
      encodings++;
      return toJPEG(quality);
    };
    return image;
  };
  const snapshot = new BrowserViewerTabSnapshotController({ registry, controller });
  const start = performance.now();
  // One frame after the other, so that the total divided by their number is the time of a single
  // one.
  for (let frame = 0; frame < FRAMES; frame++) await snapshot.readFrame(tabKey, 0, 0);
  const perFrame = (performance.now() - start) / FRAMES;
  console.log(`  a frame of 1280 x 800        ${perFrame.toFixed(2).padStart(8)} ms`);
  console.log(`  captures for it              ${String(captures / FRAMES).padStart(8)}`);
  console.log(`  encodings for it             ${String(encodings / FRAMES).padStart(8)}`);
  for (const step of undo) step();
  await stop();
}
