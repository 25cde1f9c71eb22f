import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { Connection } from './devtools.ts';

test('a command fails when its session is gone, of which the browser names only the command', async () => {
  const output = new PassThrough();
  const command = new Connection(new PassThrough(), output).session('gone').send('Page.enable');
  output.write('{"id":1,"error":{"message":"Session with given id not found."}}\0');
  await assert.rejects(command, { message: 'Page.enable: Session with given id not found.' });
});
