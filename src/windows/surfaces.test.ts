/*
 * Checks which colour shows in the middle of a Hub window as its page turns transparent and
 * opaque. Each case creates a window with settings from a fake main store, puts a coloured view
 * below the Hub view, and compares pictures of the window. The shell has to run first, so `before`
 * starts it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { type BaseWindow, View } from 'electron';
import { type BaseWindow as ShellWindow, windowPicture } from '../../shell/testing/index.ts';
import { startShell } from '../../test/shell.ts';
import { createWindow } from './hubWindow.ts';
import { setMainStore } from './mainStore.ts';
import { getHubView, getHubWebContents } from './registry.ts';
import { setHubCurtainColor, setHubSurfaceTransparent } from './surfaces.ts';

let shell: Awaited<ReturnType<typeof startShell>>;
before(async () => {
  shell = await startShell();
});
after(() => shell.stop());

/** The colour in the middle of the window. */
async function colorOf(window: BaseWindow): Promise<string> {
  const picture = await loadImage(await windowPicture(window as unknown as ShellWindow));
  const context = createCanvas(1, 1).getContext('2d');
  // Shifts the picture so that its centre falls on the canvas's single pixel.
  context.drawImage(picture, -picture.width / 2, -picture.height / 2);
  const [red = 0, green = 0, blue = 0] = context.getImageData(0, 0, 1, 1).data;
  return `#${Buffer.from([red, green, blue]).toString('hex').toUpperCase()}`;
}

for (const layers of ['two', 'three']) {
  test(`in a window with ${layers} layers, a tab can be seen only through a transparent Hub page`, async () => {
    const items = {
      'enable-wcv-three-layer-stack': String(layers === 'three'),
      hubSurfaceBackgroundColor: '#405060',
    };
    setMainStore({ getItemsSync: () => items, updateItems: async () => {} });
    const window = createWindow('data:text/html,');
    const page = getHubWebContents(window);
    const hubView = getHubView(window);
    assert.ok(page && hubView);
    await once(page, 'did-finish-load');
    const tab = new View();
    tab.setBackgroundColor('#E03060');
    tab.setBounds({ x: 0, y: 0, width: 2000, height: 2000 });
    const { contentView } = window;
    // At the Hub view's own index, the tab comes directly below that view and above the lowest
    // layer.
    contentView.addChildView(tab, contentView.children.indexOf(hubView));

    assert.equal(await colorOf(window), '#405060');
    setHubSurfaceTransparent(window, true);
    assert.equal(await colorOf(window), '#E03060');
    // The colour is trimmed and put in upper case. A transparent Hub view doesn't take it yet, so
    // the tab stays visible until the view is opaque again.
    assert.equal(setHubCurtainColor(window, ' #a0b0c0 '), '#A0B0C0');
    assert.equal(await colorOf(window), '#E03060');
    setHubSurfaceTransparent(window, false);
    assert.equal(await colorOf(window), '#A0B0C0');
    assert.equal(setHubCurtainColor(window, '#abc'), undefined);
    window.destroy();
  });
}
