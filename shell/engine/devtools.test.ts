/*
 * Plays the browser's side of a `Connection`: each test writes messages that end in a zero byte to
 * its output stream, and no browser runs.
 */
import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { Connection } from './devtools.ts';

test("a command for a closed session fails, though Chromium's answer names no session", async () => {
  const output = new PassThrough();
  // The connection's first command gets id 1, which the answer below repeats.
  const command = new Connection(new PassThrough(), output).session('gone').send('Page.enable');
  output.write('{"id":1,"error":{"message":"Session with given id not found."}}\0');
  await assert.rejects(command, { message: 'Page.enable: Session with given id not found.' });
});

test('an event is read without a request body that is too long for a string', async () => {
  const output = new PassThrough();
  const { browser } = new Connection(new PassThrough(), output);
  const heard = new Promise((resolve) => browser.on('Fetch.requestPaused', resolve));
  // Four bytes, 8,000,000 times: each copy has 32,000,000, and only both together exceed the
  // 33,554,432 from which bodies are removed. The escaped quotes must not end the removal early.
  const body = '\\"\\\\'.repeat(8_000_000);
  const request = `{"url":"a","postData":"${body}","hasPostData":true,"postDataEntries":[{"bytes":"${body}"}]}`;
  const event = `{"method":"Fetch.requestPaused","params":{"request":${request},"frameId":"b"}}\0`;
  // Two chunks, so the message must be joined before it is parsed.
  output.write(event.slice(0, 1000));
  output.write(event.slice(1000));
  assert.deepEqual(await heard, { request: { url: 'a', hasPostData: true }, frameId: 'b' });
});
