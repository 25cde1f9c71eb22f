/*
 * Runs the script of the capture page in a hidden window whose command bridge and `getUserMedia`
 * are replaced, with the viewer's end of the connection in the same document. The tests share that
 * page and have to run in order. The size retry test leaves session 'one' connected, the message
 * test then floods its channel, and the next test closes it and checks the events gathered so far.
 * The last two open the session anew and expect it to fail.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { after, before, test } from 'node:test';
import { BrowserWindow, type WebContents } from 'electron';
import { switches } from '../../../shell/testing/index.ts';
import { VIEWER_PAGE } from '../../../test/remoteViewer.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { computeCaptureDimensions } from './captureSize.ts';

// Both ends of the connection are on this machine, and Chromium leaves the loopback interface out
// of peer connections by default.
switches.set('allow-loopback-in-peer-connection', '');

let stop: () => Promise<void>;
let page: WebContents;
const site = createServer((_request, response) =>
  response.writeHead(200, { 'content-type': 'text/html' }).end(VIEWER_PAGE),
);

/** What the capture page finds in its window. A canvas takes the place of the tab. */
const SURROUNDINGS = `
  const [asked, acks, events, failures] = [[], {}, [], []];
  let obey;
  window.vmrBrowserCapture = {
    onCommand: (handler) => { obey = handler; },
    ackCommand: (ack) => acks[ack.requestId](ack),
    sendEvent: (event) => events.push(event),
  };
  const command = (fields) => new Promise((resolve) => {
    const requestId = String(Math.random());
    acks[requestId] = resolve;
    obey({ requestId, ...fields });
  });
  navigator.mediaDevices.getUserMedia = async ({ audio, video }) => {
    asked.push([audio, video.mandatory]);
    const failure = failures.shift();
    if (failure === 'never') return new Promise(() => {});
    if (failure) throw new DOMException(failure, failure);
    const canvas = document.createElement('canvas');
    canvas.getContext('2d').fillRect(0, 0, 9, 9);
    return canvas.captureStream();
  };
`;

before(async () => {
  ({ stop } = await startShell());
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
  page = new BrowserWindow({ show: false }).webContents;
  const { port } = site.address() as { port: number };
  await page.loadURL(`http://127.0.0.1:${port}/`);
  // Has to run before the page script, which finds its bridge there. The trailing `0` is what
  // `executeJavaScript` returns, since the last value would otherwise be a function, which can't
  // be cloned.
  await page.executeJavaScript(`${SURROUNDINGS}; 0`);
  await page.executeJavaScript(`${readFileSync(getPageScriptPath('capturePage'), 'utf8')}; 0`);
});
after(async () => {
  site.close().closeAllConnections();
  await stop();
});

const tabMeta = { tabId: 'tab', widthDip: 1280, heightDip: 800 };
const initialState = { tabMeta, devicePixelRatio: 1, cssCursor: 'default', agentCursor: null };

/**
 * `sdp` is a JavaScript expression that the page evaluates, not the SDP itself. Each entry of
 * `failures` is used up by one call of `getUserMedia`; with none left, the call succeeds. Resolves
 * with the error, if any, and the constraints asked for, and empties that list for the next call.
 */
function open(sdp = 'await offer()', failures: string[] = []) {
  const fields = JSON.stringify({
    type: 'open_session',
    sessionId: 'one',
    mediaSourceId: 'source',
    iceServers: [],
    initialState,
  });
  return page.executeJavaScript(`(async () => {
    asked.length = 0;
    failures.push(...${JSON.stringify(failures)});
    const { ok, error, answerSdp } = await command({ ...${fields}, offerSdp: ${sdp} });
    if (ok) await peer.setRemoteDescription({ type: 'answer', sdp: answerSdp });
    return [error, asked.splice(0)];
  })()`);
}

test('a tab is captured at twice its size or more, up to a limit', () => {
  // For 2560 by 1440, the limit allows a scale of 1.5 instead of 2. For 8192 by 1, the scale is
  // 0.46875, and the height would round to 0 if it weren't kept at 2.
  const cases = [
    [1280, 800, 1, 2560, 1600],
    [1920, 1080, 1, 3840, 2160],
    [2560, 1440, 2, 3840, 2160],
    [1280, 800, 2.5, 3200, 2000],
    [100, 100, 3, 300, 300],
    [8192, 8192, 1, 2160, 2160],
    [8192, 1, 1, 3840, 2],
  ] as [number, number, number, number, number][];
  for (const [widthDip, heightDip, devicePixelRatio, maxWidth, maxHeight] of cases) {
    const meta = { ...tabMeta, widthDip, heightDip } as never;
    const size = computeCaptureDimensions({ tabMeta: meta, devicePixelRatio });
    assert.deepEqual(size, { maxWidth, maxHeight });
  }
});

test('a capture is tried again without a size only if the size was the problem', async () => {
  const source = { chromeMediaSource: 'tab', chromeMediaSourceId: 'source' };
  const rates = { minFrameRate: 1, maxFrameRate: 60 };
  const bounded = [false, { ...source, ...rates, maxWidth: 2560, maxHeight: 1600 }];
  const [denied, bounds] = ['NotAllowedError', 'OverconstrainedError'];
  assert.deepEqual(await open(undefined, [denied]), [denied, [bounded]]);
  // If the second attempt fails too, the error of the first one is reported.
  assert.deepEqual(await open(undefined, [bounds, denied]), [bounds, [bounded, [false, source]]]);
  // Succeeds at the second attempt, and its connection serves the next two tests.
  assert.deepEqual(await open(undefined, [bounds]), [undefined, [bounded, [false, source]]]);
});

test('of long messages that a viewer sends without end, 64 are read at once, then 10 a second', async () => {
  const evaluate = (code: string) => page.executeJavaScript(code);
  await until('the channel', () => evaluate(`channel.readyState === 'open'`));
  await evaluate(`{
    window.sentAt = performance.now();
    const url = 'https://a.test/' + 'a'.repeat(2000);
    const messages = [{ type: 'navigate', url }, { type: 'back' }];
    for (let i = 0; i < 100; i++) for (const each of messages) channel.send(JSON.stringify(each));
  }`);
  const heard = (type: string): Promise<number> =>
    evaluate(`events.filter(({ message }) => message?.type === '${type}').length`);
  // Each long message is followed by a short one, so a hundred short ones show that the page has
  // got through the flood.
  await until('the short ones', async () => (await heard('back')) === 100);
  const long = await heard('navigate');
  // A slow machine may need more than a second for all messages.
  const seconds = Math.ceil((await evaluate('performance.now() - sentAt')) / 1000);
  // The time is read after the count, so the upper bound is never too low. After 1.3 seconds, for
  // example, up to 84 long messages are accepted.
  assert.ok(long >= 64 && long <= 64 + 10 * seconds, `${long} long ones in ${seconds} s`);
  // Keeps the first event, which the next test expects to be `ready`.
  await evaluate('void events.splice(1)');
});

test('only the first channel with the right label is accepted, and its end closes the session', async () => {
  // One further channel repeats the accepted label, the other has a wrong one. If the page kept
  // either open, the wait for `onclose` wouldn't end.
  const state = await page.executeJavaScript(`(async () => {
    const further = ['vmr-browser', 'other'].map((name) => peer.createDataChannel(name));
    await Promise.all(further.map((each) => new Promise((closed) => { each.onclose = closed; })));
    const { readyState } = channel;
    channel.close();
    return readyState;
  })()`);
  const events = await until('the end', () =>
    page.executeJavaScript('events.length === 2 && events'),
  );
  const ended = { type: 'session_ended', sessionId: 'one', reason: 'datachannel_closed' };
  assert.deepEqual([state, ...events], ['open', { type: 'ready' }, ended]);
});

test('closing a session ends the wait for a capture that never begins', async () => {
  const opened = open(undefined, ['never']);
  // Without this wait, the session could be closed before the capture was even requested.
  await until('the question for the tab', () => page.executeJavaScript('asked.length > 0'));
  await page.executeJavaScript(`command({ type: 'close_session', sessionId: 'one' })`);
  assert.equal((await opened)[0], 'Session closed while opening');
});

test("errors do not contain the viewer's offer", async () => {
  // The doubled backslashes leave the line breaks to be unescaped in the page. Comparing the whole
  // message shows that no part of the offer was added to it.
  const [error] = await open(`'v=0\\r\\na=ice-pwd:secret\\r\\n'`);
  assert.equal(error, 'WebRTC SDP negotiation failed');
});
