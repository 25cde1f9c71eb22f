/*
 * Loads the disconnected page into a real Electron window, reads back its text and links, and
 * passes link addresses to `disconnectedPageAction` as if they had been pressed. The steps share
 * one window and build on each other: a second page replaces the first, another address replaces
 * that, and finally the window is destroyed.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { BrowserWindow } from 'electron';
import { startShell } from '../../../../test/shell.ts';
import {
  type DisconnectedPageContent,
  disconnectedPageAction,
  showDisconnectedPage,
} from './disconnectedPage.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test("only the page that shows can trigger its buttons, and a host's texts aren't parsed as HTML", async () => {
  const window = new BrowserWindow();
  const contents = window.webContents;
  const show = async (content: DisconnectedPageContent) => {
    // The label holds both a tag and a ready-made entity, so missing escaping would change the
    // text that is read back.
    await showDisconnectedPage(window, content, { label: '<b>&amp;"box"', dark: true });
    return contents.executeJavaScript(
      '({ text: document.body.innerText, links: Object.fromEntries([...document.links].map((link) => [link.text, link.href])) })',
    );
  };
  const pressed = (url: string) => disconnectedPageAction(contents, url);

  // The middle line of the detail is only a space and must not become a paragraph.
  const stopped = { state: 'disconnected', detail: 'one\n \n<i>two</i>', canStop: true } as const;
  const { text, links } = await show(stopped);
  assert.match(text, /^Disconnected from <b>&amp;"box"\n+one\n+<i>two<\/i>\n+Agents keep running/);
  assert.deepEqual(Object.values<string>(links).map(pressed), ['reconnect', 'stop', 'close']);
  const stopLink: string = links['Stop Server'];
  // Each address spoils one thing, such as the path's case, the first digit of the token or the
  // scheme. The last isn't a URL at all.
  for (const url of [
    stopLink.replace('/stop', '/STOP'),
    stopLink.replace('/stop', '/stop/'),
    stopLink.replace(/page=./, 'page='),
    stopLink.replace('https:', 'http:'),
    'https://ssh-window.invalid/stop',
    'stop',
  ]) {
    assert.equal(pressed(url), undefined, url);
  }

  const next = await show({ state: 'disconnected' });
  assert.deepEqual(Object.keys(next.links), ['Reconnect', 'Close']);
  assert.equal(pressed(stopLink), undefined);
  // The token is valid here, but this page was shown without `canStop`, so it has no stop action.
  assert.equal(pressed(next.links.Close.replace('/close', '/stop')), undefined);
  // Stands for the host's page, which may have found out the link.
  await contents.loadURL('about:blank');
  // Token and action still match the stored page. Only the window's address, no longer a `data:`
  // URL, rules the link out.
  assert.equal(pressed(next.links.Close), undefined);
  window.destroy();
  assert.equal(pressed(next.links.Close), undefined);
  // Must resolve without loading anything, as the window is gone.
  await showDisconnectedPage(window, stopped, { label: 'box', dark: false });
});
