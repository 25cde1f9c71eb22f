import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { until } from '../../test/until.ts';
import { type FrameSession, FrameSessions, frameSessionsOf } from './frameSessions.ts';

/** Each page embeds the next one, of another site. */
const site = createServer(({ url = '', headers }, response) => {
  const port = headers.host?.split(':')[1];
  const next = { '/a': 'b', '/b': 'c' }[url];
  response.setHeader('content-type', 'text/html');
  response.end(next ? `<iframe src="http://${next}.test:${port}/${next}"></iframe>` : '');
});

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
  await once(site.listen(0, '127.0.0.1'), 'listening');
});
after(async () => {
  site.close().closeAllConnections();
  await stop();
});

test('frames of other sites are reached at any depth, and again after a detach', async () => {
  const guest = new WebContentsView({ webPreferences: { partition: 'frames' } }).webContents;
  await guest.loadURL(`http://a.test:${(site.address() as AddressInfo).port}/a`);
  const sessions = frameSessionsOf(guest);
  assert.equal(frameSessionsOf(guest), sessions);
  const paths = () =>
    Promise.all(
      [...sessions.all.keys()].map(async (sessionId) => {
        const expression = { expression: 'location.pathname' };
        return (await guest.debugger.sendCommand('Runtime.evaluate', expression, sessionId)).result
          .value;
      }),
    );

  assert.deepEqual(await Promise.all([sessions.attach(), sessions.attach()]), [true, true]);
  assert.deepEqual(await paths(), ['/b', '/c']);
  const [outer, inner] = [...sessions.all.values()] as [FrameSession, FrameSession];
  assert.deepEqual([outer.parentSessionId, inner.parentSessionId], ['', outer.sessionId]);
  assert.equal(outer.targetId, guest.mainFrame.frames[0]?.frameToken);

  const gone: FrameSession[] = [];
  sessions.on('detached', (session) => gone.push(session));
  guest.debugger.detach();
  assert.deepEqual([gone, sessions.all.size], [[outer, inner], 0]);
  assert.equal(await sessions.attach(), true);
  assert.deepEqual(await paths(), ['/b', '/c']);

  gone.length = 0;
  await guest.executeJavaScript('document.querySelector("iframe").remove()');
  await until('the end of the frames', () => sessions.all.size === 0);
  assert.equal(gone.length, 2);
  guest.close();
});

test('commands to a crashed frame fail at once, and reach it again after its next load', async (t) => {
  const guest = new WebContentsView({ webPreferences: { partition: 'frames' } }).webContents;
  t.after(() => guest.close());
  await guest.loadURL(`http://a.test:${(site.address() as AddressInfo).port}/a`);
  const sessions = frameSessionsOf(guest);
  await sessions.attach();
  const [outer = ''] = sessions.all.keys();
  await assert.rejects(sessions.send(outer, 'Page.crash'));
  await assert.rejects(sessions.send(outer, 'Page.getFrameTree'));
  assert.deepEqual([await sessions.attach(), sessions.all.size], [true, 0]);
  // After a new attach the engine reports the earlier crash.
  guest.debugger.detach();
  assert.equal(await sessions.attach(), true);
  await until('the end of the frames', () => sessions.all.size === 0);
  const back = once(sessions, 'attached');
  await guest.executeJavaScript('void (document.querySelector("iframe").src += "?again")');
  const [{ sessionId }] = await back;
  await sessions.send(sessionId, 'Page.getFrameTree');
});

test('a command to a frame fails when the frame goes, though the engine never answers it', async () => {
  const connection = Object.assign(new EventEmitter(), {
    sendCommand: () => new Promise(() => {}),
  });
  const guest = Object.assign(new EventEmitter(), { debugger: connection });
  const sessions = new FrameSessions(guest as unknown as WebContents);
  const tell = (event: string, params: object) => connection.emit('message', {}, event, params);
  tell('Target.attachedToTarget', {
    sessionId: '1',
    targetInfo: { type: 'iframe', targetId: 'a' },
  });
  const [frame] = sessions.all.values();
  const tree = sessions.send('1', 'Page.getFrameTree');
  tell('Target.detachedFromTarget', { sessionId: '1' });
  await assert.rejects(tree, { message: 'Inspected target navigated or closed' });
  await frame?.ready;
});
