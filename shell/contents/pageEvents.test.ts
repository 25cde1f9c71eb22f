/*
 * Checks in a running shell that console messages and right clicks in a page reach the application
 * as events with the right details. Both tests load HTML from a data URL through `open`, collect
 * what the events report in an array and compare it with what happened in the page. They register
 * the listener before they act and close the page at the end, while the shell is shared and stops
 * after the last test.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { WebContents as ShellContents } from '../testing/index.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

async function open(html: string): Promise<WebContents> {
  const page = new WebContentsView().webContents;
  await page.loadURL(`data:text/html,${encodeURIComponent(html)}`);
  return page;
}

test('console messages have their level, place and frame', async () => {
  const page = await open('<iframe srcdoc="<p>"></iframe>');
  const lines: unknown[] = [];
  page.on('console-message', ({ level, message, lineNumber, sourceId, frame }) => {
    lines.push([level, message, lineNumber, sourceId, frame === page.mainFrame]);
  });
  await page.executeJavaScript(`
    console.log('a', 1, null, undefined, [1, 'b'], {});
    console.warn('w');
    frames[0].console.debug('d');
    console.error(new RangeError('e').message);
    setTimeout(() => { throw new TypeError('uncaught') });
    new Promise((done) => setTimeout(done, 1));
    //# sourceURL=here.js`);
  assert.deepEqual(lines, [
    ['info', 'a 1 null undefined 1,b [object Object]', 2, 'here.js', true],
    ['warning', 'w', 3, 'here.js', true],
    ['debug', 'd', 4, 'here.js', false],
    ['error', 'e', 5, 'here.js', true],
    ['error', 'Uncaught TypeError: uncaught', 6, 'here.js', true],
  ]);
  page.close();
});

test('a right click reports what is under the pointer', async () => {
  const page = await open(`<body style="margin:0">
    <a href="https://a.test/" title="tip" style="display:block;height:50px">link</a>
    <input value="text" style="display:block;height:50px">
    <p oncontextmenu="return false" style="height:50px">`);
  const click = async (y: number) => {
    const at = { x: 10, y, button: 'right', clickCount: 1 } as const;
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const shell = ShellContents.pageOf(page as unknown as ShellContents);
      await shell.send('Input.dispatchMouseEvent', { ...at, type });
    }
  };
  const menus: Electron.ContextMenuParams[] = [];
  page.on('context-menu', (_event, params) => menus.push(params));
  // The paragraph at 120 cancels its menu. It is clicked first, so a menu it got wrongly would
  // lead the list.
  await click(120);
  await click(10);
  // Cutting needs a selection, so the field's text is selected before the click at 70.
  await page.executeJavaScript('void document.querySelector("input").select()');
  await click(70);
  await until('both menus', () => menus.length >= 2);
  const [link, field] = menus;
  assert.equal(menus.length, 2, 'a page may have its own menu');
  assert.deepEqual(
    [link?.linkURL, link?.linkText, link?.titleText, link?.isEditable, link?.editFlags.canPaste],
    ['https://a.test/', 'link', 'tip', false, false],
  );
  assert.deepEqual(
    [field?.linkURL, field?.selectionText, field?.isEditable, field?.editFlags.canCut],
    ['', 'text', true, true],
  );
  page.close();
});
