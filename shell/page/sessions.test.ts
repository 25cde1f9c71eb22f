/*
 * Feeds a `Connection` over in-memory streams with attach and detach events, written as JSON that
 * ends in a null character, and checks by the connection's size that no worker's session stays
 * behind.
 */
import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { Connection } from '../engine/devtools.ts';
import { PageSessions } from './sessions.ts';

test('a worker that ends before it has started leaves no protocol session behind', async () => {
  const fromBrowser = new PassThrough();
  const connection = new Connection(new PassThrough().resume(), fromBrowser);
  const before = connection.size;
  const sessions = new PageSessions();
  sessions.open(connection.session('page'));
  const tell = async (method: string, sessionId: string) => {
    const params = { sessionId, targetInfo: { type: 'worker' } };
    fromBrowser.write(`${JSON.stringify({ method, sessionId: 'page', params })}\0`);
    await turn();
  };
  for (const worker of ['one', 'two']) await tell('Target.attachedToTarget', worker);
  await tell('Target.detachedFromTarget', 'one');
  assert.equal(connection.size, before + 2);
  // Workers aren't among the sessions in `all`, so the session of worker `two` closes only because
  // the page's session ends.
  sessions.close('The page is gone');
  assert.equal(connection.size, before);
});
