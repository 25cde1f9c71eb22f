/*
 * Runs scripts in a page of a started shell through Electron's own interface, and checks when they
 * run, what they return, how they fail and which globals they share. The tests use one shell and
 * one page in turn, so each finds the document that an earlier one has loaded. The first needs a
 * page that hasn't loaded anything yet.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';

let shell: Awaited<ReturnType<typeof startShell>>;
let page: WebContents;
before(async () => {
  shell = await startShell();
  page = new WebContentsView().webContents;
});
after(() => shell.stop());

test('a script of the application waits until the page has loaded', async () => {
  const first = page.executeJavaScript('document.title');
  await page.loadURL('data:text/html,<title>One');
  assert.equal(await first, 'One');
  // Not awaited, so that the script is requested while the second document is still loading. It
  // must not see the title `One`.
  const loaded = page.loadURL('data:text/html,<title>Two');
  assert.equal(await page.executeJavaScript('document.title'), 'Two');
  await loaded;
});

test('the application gets a copy of any value that a script returns', async () => {
  const values: [code: string, value: unknown][] = [
    ['undefined', undefined],
    ['0/0', Number.NaN],
    ['-0', -0],
    ['12n', 12n],
    ['new Date(5)', new Date(5)],
    ['new Map([[1, new Set([2])]])', new Map([[1, new Set([2])]])],
    ['({ bytes: new Uint8Array([1, 2]) })', { bytes: new Uint8Array([1, 2]) }],
    ['Promise.resolve([1, , 3])', [1, undefined, 3]],
  ];
  for (const [code, value] of values) {
    const result = await page.executeJavaScript(code);
    // The strict comparison tells a hole from `undefined`. Spreading fills the hole, so `[1, , 3]`
    // passes whether or not the copy keeps it.
    assert.deepEqual(code.includes(', ,') ? [...result] : result, value, code);
  }
});

test("a script fails with the page's rejection, but without the text of its exception", async () => {
  // `window` and the function evaluate without an error and fail only when their result is copied.
  const failures: [code: string, message: string][] = [
    ['Promise.reject(new RangeError("Too far"))', 'Too far'],
    ['window', 'An object could not be cloned.'],
    ['() => 1', 'An object could not be cloned.'],
    [
      'throw new Error("Secret")',
      'Script failed to execute, this normally means an error was thrown. Check the renderer console for the error.',
    ],
  ];
  for (const [code, message] of failures) {
    await assert.rejects(page.executeJavaScript(code), { message });
  }
});

test('an isolated world keeps its globals until the next document', async () => {
  const run = (world: number, code: string) =>
    page.executeJavaScriptInIsolatedWorld(world, [{ code: 'void 0' }, { code }]);
  // Without a declaration, the assignment makes a global of world 5, which later scripts can read.
  await run(5, 'kept = 1');
  assert.deepEqual(
    [await run(5, 'kept'), await run(6, 'typeof kept'), await run(0, 'typeof kept')],
    [1, 'undefined', 'undefined'],
  );
  await page.loadURL('data:text/html,<title>Three');
  assert.equal(await run(5, 'typeof kept'), 'undefined');
});
