/*
 * Checks the reading of the server's output, from single lines to whole processes. The later tests
 * hand real commands such as `seq` and `sh` to `followOutput`, then look at the lines it passed on
 * or at the log file. Its promise doesn't wait until the log is written, so the tests that read
 * the file poll it with `until`.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import fs, { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { until } from '../../test/until.ts';
import { extractPort, followOutput, LineSplitter } from './lsOutput.ts';

test('the port is found anywhere in a line, in any letter case', () => {
  // The refused lines lack the word before "port", exceed 65535, have two words where one is
  // allowed, or go on after "HTTPS" or "HTTP" with a letter or underscore, so that no word ends
  // there.
  const cases: [string, number | undefined][] = [
    ['I0101 server.go:7] Language server listening on random port at 41234 for HTTPS', 41234],
    ['LISTENING ON FIXED_1 PORT AT 80 FOR HTTP, ready', 80],
    ['listening on port at 80 for HTTPS', undefined],
    ['listening on random port at 65536 for HTTPS', undefined],
    ['listening on a random port at 80 for HTTPS', undefined],
    ['listening on random port at 80 for HTTPSx', undefined],
    ['listening on random port at 80 for HTTP_1', undefined],
  ];
  for (const [line, port] of cases) assert.equal(extractPort(line), port, line);
});

test('lines end with LF, CR or both, wherever the chunks are cut', () => {
  const text = 'one\r\ntwo\rthree\n\r\n\nfour';
  // Size 1 parts each CR from its LF, which must not yield an extra empty line; the largest size
  // passes the text whole.
  for (let size = 1; size <= text.length; size++) {
    const splitter = new LineSplitter();
    const lines: string[] = [];
    for (let at = 0; at < text.length; at += size) {
      lines.push(...splitter.push(text.slice(at, at + size)));
    }
    lines.push(...splitter.end());
    assert.deepEqual(lines, ['one', 'two', 'three', '', '', 'four'], `chunks of ${size}`);
  }
});

test('an endless line is cut into pieces', () => {
  const splitter = new LineSplitter();
  const chunk = 'x'.repeat(65_536);
  // Sixteen chunks make exactly 1,048,576 characters, which is still allowed, so the 17th causes a
  // cut. Forty chunks give two cuts, after 17 and 34, and `end()` returns the other six.
  const lines = Array.from({ length: 40 }, () => splitter.push(chunk)).flat();
  assert.equal(lines.length, 2);
  assert.equal([...lines, ...splitter.end()].join('').length, 40 * 65_536);
});

test("every line is read even if the log can't be written", async (t) => {
  const error = t.mock.method(console, 'error', () => {});
  const child = spawn('seq', ['300000']);
  let lines = 0;
  await followOutput(child, '/no such folder/log', () => lines++);
  assert.equal(lines, 300_000);
  // Only one error, because the log isn't opened again within ten seconds of a failure.
  assert.equal(error.mock.callCount(), 1);
});

test('every line is read even if the disk is slow when the server ends', async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ls-output-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const { write } = fs;
  t.mock.method(fs, 'write', (...args: Parameters<typeof write>) => {
    // A delay of 700 ms outlasts the 500 ms for which output is still read after the exit. All
    // lines arrive only because the exit resumes the paused output and later writes no longer
    // pause it.
    setTimeout(write, 700, ...args);
  });
  let lines = 0;
  await followOutput(spawn('seq', ['50000']), join(dir, 'log'), () => lines++);
  assert.equal(lines, 50_000);
});

test('a new server empties the log, and late lines of the old one are appended', async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ls-output-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const path = join(dir, 'log');
  const log = () => readFileSync(path, 'utf8');
  const logged = (line: string) => until(line, () => log().endsWith(`${line}\n`));
  // The shell blocks at `read` until the test writes to its input, so it outlives the start of the
  // new server.
  const former = spawn('sh', ['-c', 'echo former; read line; echo late']);
  t.after(() => former.kill());
  const formerEnd = followOutput(former, path, () => {});
  await logged('former');
  // Empties the file, which removes "former". The old stream appends, so its late line lands after
  // "new" and not at its earlier offset.
  await followOutput(spawn('echo', ['new']), path, () => {});
  await logged('new');
  former.stdin.end('\n');
  await formerEnd;
  await logged('late');
  assert.equal(log(), 'new\nlate\n');
});

test('a long log is set aside, and no line is lost', async (t) => {
  const dir = mkdtempSync(join(tmpdir(), 'ls-output-'));
  t.after(() => rmSync(dir, { recursive: true }));
  const path = join(dir, 'log');
  // At roughly 1,007 characters a line, this makes about 60 million, past the limit of 52,428,800
  // once. A second renaming would overwrite `.old` and lose lines.
  const lines = 60_000;
  const print = `seq ${lines} | sed "s/$/ $(head -c 1000 /dev/zero | tr '\\0' x)/"`;
  await followOutput(spawn('sh', ['-c', print]), path, () => {});
  const read = (file: string) => readFileSync(file, 'utf8').split('\n').slice(0, -1);
  // The last lines may not be written yet.
  const logged = await until('the last line', () => {
    const all = [...read(`${path}.old`), ...read(path)];
    return all.length === lines && all;
  });
  // `parseInt` stops at the blank after the number, so this proves the order across both files.
  assert.ok(logged.every((line, index) => Number.parseInt(line, 10) === index + 1));
  assert.ok(statSync(path).size < 20_000_000);
});
