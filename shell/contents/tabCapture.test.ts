/*
 * Tests tab capture from end to end: `getMediaSourceId` gives one page an id for another, the page
 * passes it to `getUserMedia`, and the colour of the arriving pictures tells which tab was
 * captured. The shell and a local server are shared, while each test opens its own pages and
 * closes them at its end. Failures are compared by the name of the error that the capturing page
 * sees.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BrowserWindow, protocol, session, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { switches } from '../testing/index.ts';

protocol.registerSchemesAsPrivileged([{ scheme: 'capture', privileges: { standard: true } }]);
// Lets two WebRTC peers on this computer connect over loopback.
switches.set('allow-loopback-in-peer-connection', '');

/**
 * The path sets both title and background: `/red` gives a red page with the title "Page /red".
 */
const server = createServer(({ url = '/' }, response) =>
  response
    .writeHead(200, { 'content-type': 'text/html' })
    .end(`<title>Page ${url}</title><style>html{background:${url.slice(1)}}</style>`),
);
let stop: () => Promise<void>;
let origin: string;

before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system choose a free port, so the origin is known only once the server
  // listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
after(async () => {
  // `close` alone would wait for connections that the pages keep alive.
  server.close().closeAllConnections();
  await stop();
});

async function open(partition: string, color: string): Promise<WebContents> {
  const { webContents } = new WebContentsView({ webPreferences: { partition } });
  await webContents.loadURL(`${origin}/${color}`);
  return webContents;
}

/** Opens a page with a strict policy, in a hidden window. */
async function openCapturer(): Promise<WebContents> {
  const policy = "default-src 'none'; script-src 'self'; connect-src 'none'; frame-src 'none'";
  // Protocol handlers belong to a session, so this one must be on the window's own partition
  // before the page loads.
  session.fromPartition('capturer').protocol.handle(
    'capture',
    () =>
      new Response('', {
        headers: { 'content-type': 'text/html', 'content-security-policy': policy },
      }),
  );
  const { webContents } = new BrowserWindow({
    show: false,
    webPreferences: { partition: 'capturer' },
  });
  await webContents.loadURL('capture://page/');
  return webContents;
}

/**
 * Resolves to "captured" or to the error's name, so a refusal is a value to compare and not a
 * rejection. A stream can't be returned from the page, so it stays there as a global called `name`
 * for later scripts.
 */
const capture = (capturer: WebContents, id: string, name: string) =>
  capturer.executeJavaScript(`navigator.mediaDevices.getUserMedia({ audio: false, video: {
    mandatory: { chromeMediaSource: 'tab', chromeMediaSourceId: '${id}', maxWidth: 1600, maxHeight: 1200 },
  } }).then((stream) => { globalThis.${name} = stream; return 'captured' }, (error) => error.name)`);

/** Returns the name of the colour in the middle of the stream's next picture. */
const colorOf = (page: WebContents, stream: string): Promise<string> =>
  page.executeJavaScript(`(async () => {
    const track = ${stream}.getVideoTracks()[0].clone();
    const pictures = new MediaStreamTrackProcessor({ track }).readable.getReader();
    // A page that doesn't change may send this track no further picture, but a new track one.
    const late = new Promise((done) => setTimeout(done, 3000, {}));
    const { value: picture } = await Promise.race([pictures.read(), late]);
    if (!picture) {
      track.stop();
      return 'none';
    }
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    canvas.drawImage(picture, -200, -200);
    picture.close();
    track.stop();
    const [red, green, blue] = canvas.getImageData(0, 0, 1, 1).data;
    return red > 200 ? 'red' : blue > 200 ? 'blue' : green > 100 ? 'green' : 'none';
  })()`);

/**
 * Repeats the sample, since pictures of the old colour may still arrive after a change. A try
 * without any picture takes 3 seconds and counts as "none".
 */
const becomes = (color: string, page: WebContents, stream: string) =>
  until(`a ${color} picture`, async () => (await colorOf(page, stream)) === color);

test('a page captures tabs of other sessions, and streams them to a WebRTC peer', async () => {
  const tabs = await Promise.all([open('one', 'red'), open('two', 'blue')]);
  const [red, blue] = tabs;
  const titles: string[] = [];
  // Listens only after the first load, so a title that the capture itself puts on the page would
  // show up in the list.
  red.on('page-title-updated', (_event, title) => titles.push(title));
  const capturer = await openCapturer();
  const ids = tabs.map((tab) => tab.getMediaSourceId(capturer));
  // Both requests start at once, though only one tab at a time can hold the title that Chromium
  // looks for. The second has to wait for the first.
  const captured = ids.map((id, index) => capture(capturer, id, `stream${index}`));
  assert.deepEqual(await Promise.all(captured), ['captured', 'captured']);
  await becomes('red', capturer, 'stream0');
  await becomes('blue', capturer, 'stream1');
  assert.equal(await red.executeJavaScript('document.title'), 'Page /red');

  const viewer = await open('viewer', 'white');
  // Waits until all ICE candidates are gathered, so that the returned description contains them
  // and the peers need no further signalling. `heard` is set up before the connection exists, so
  // the first message can't be missed.
  const offer = await viewer.executeJavaScript(`(async () => {
    globalThis.peer = new RTCPeerConnection();
    peer.addTransceiver('video', { direction: 'recvonly' });
    peer.ontrack = ({ streams }) => { globalThis.received = streams[0]; };
    const channel = peer.createDataChannel('words');
    globalThis.heard = new Promise((resolve) => { channel.onmessage = ({ data }) => resolve(data); });
    await peer.setLocalDescription();
    while (peer.iceGatheringState !== 'complete') await new Promise((resolve) => setTimeout(resolve, 5));
    return peer.localDescription.sdp;
  })()`);
  // The offer is applied before the track is added, so the track uses the video transceiver that
  // the offer asks for. `setLocalDescription` without an argument then creates the answer.
  const answer = await capturer.executeJavaScript(`(async () => {
    globalThis.peer = new RTCPeerConnection();
    // Chromium can lose what is sent as soon as the channel opens.
    peer.ondatachannel = ({ channel }) => {
      channel.onopen = () => setInterval(() => channel.send('hello'), 100);
    };
    await peer.setRemoteDescription({ type: 'offer', sdp: ${JSON.stringify(offer)} });
    peer.addTrack(stream0.getVideoTracks()[0], stream0);
    await peer.setLocalDescription();
    while (peer.iceGatheringState !== 'complete') await new Promise((resolve) => setTimeout(resolve, 5));
    return peer.localDescription.sdp;
  })()`);
  const description = JSON.stringify({ type: 'answer', sdp: answer });
  await viewer.executeJavaScript(`peer.setRemoteDescription(${description})`);
  assert.equal(await viewer.executeJavaScript('heard'), 'hello');
  await becomes('red', viewer, 'received');
  // The stream has to survive a navigation of the captured tab and show its next document.
  await red.loadURL(`${origin}/green`);
  await becomes('green', viewer, 'received');
  // Only the navigation changed the title as far as the application can tell.
  assert.deepEqual(titles, ['Page /green']);

  blue.close();
  await until('the end of the stream', () =>
    capturer.executeJavaScript(`stream1.getVideoTracks()[0].readyState === 'ended'`),
  );
  for (const page of [red, viewer, capturer]) page.close();
});

test("a capture's id works once, and only for the page that it was made for", async () => {
  const [tab, capturer, stranger] = await Promise.all([
    open('one', 'red'),
    open('two', 'white'),
    open('two', 'white'),
  ]);
  const id = tab.getMediaSourceId(capturer);
  // The stranger shares the capturer's session, so the id is bound to the page and not to the
  // session. This refusal must not use the id up, as the capturer still needs it two lines below.
  assert.equal(await capture(stranger, id, 'stream'), 'AbortError');
  assert.equal(await capture(capturer, 'unknown', 'stream'), 'AbortError');
  assert.equal(await capture(capturer, id, 'stream'), 'captured');
  assert.equal(await capture(capturer, id, 'stream'), 'AbortError');
  for (const page of [tab, capturer, stranger]) page.close();
});

test('a page that failed to capture a crashed tab can capture another', async () => {
  const [crashed, tab, capturer] = await Promise.all([
    open('one', 'red'),
    open('two', 'red'),
    open('two', 'white'),
  ]);
  const ids = [crashed, tab].map((each) => each.getMediaSourceId(capturer));
  const gone = once(crashed, 'render-process-gone');
  crashed.forcefullyCrashRenderer();
  await gone;
  // The crashed tab is asked for first, so the second capture succeeds only if the failed one
  // gives up its turn.
  const captured = ids.map((id) => capture(capturer, id, 'stream'));
  assert.deepEqual(await Promise.all(captured), ['AbortError', 'captured']);
  for (const page of [crashed, tab, capturer]) page.close();
});

test('a capture that the application refuses fails as if there were no device', async () => {
  const [tab, capturer] = await Promise.all([open('one', 'red'), open('asked', 'white')]);
  const asked: unknown[] = [];
  // No other test uses the partition "asked", so the refusing handler can't affect their captures.
  capturer.session.setPermissionRequestHandler((_contents, permission, answer, details) => {
    asked.push([permission, (details as Electron.MediaAccessPermissionRequest).mediaTypes]);
    answer(false);
  });
  const id = tab.getMediaSourceId(capturer);
  assert.equal(await capture(capturer, id, 'stream'), 'NotAllowedError');
  // The application is asked exactly once, and for video only, since the request has `audio:
  // false`.
  assert.deepEqual(asked, [['display-capture', ['video']]]);
  for (const page of [tab, capturer]) page.close();
});
