/*
 * Checks the small functions that turn what a host sends, such as exit output, status names and
 * HTTP answers, into something the application can show or use.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bootstrapTokenOf, countTerminals, countTrajectories, readTextCapped } from './answers.ts';
import { describeExit, describeStatus } from './hostTexts.ts';

test("ssh's exit is explained by its last line about the connection", () => {
  // The blank line and the later line about a channel must both be passed over.
  const closed = 'Connection to box closed by remote host.\r\n\nchannel 3: open failed: x\n';
  assert.equal(
    describeExit(255, null, closed),
    'ssh exited (exit code 255): Connection to box closed by remote host.',
  );
  assert.equal(describeExit(null, 'SIGKILL', ' \n'), 'ssh exited (signal SIGKILL).');
});

test("the user sees only known status texts, never a host's own words", () => {
  assert.equal(describeStatus('installed', 'box'), 'Installed the Quorvane server on box.');
  // Plain objects inherit a `constructor`, so a lookup that didn't exclude inherited names would
  // find something here.
  assert.equal(describeStatus('constructor', 'box'), undefined);
});

test("an invalid answer of a host's server counts as none", () => {
  // A missing field counts as zero, while a field or an answer of the wrong type gives undefined,
  // so that callers can tell "none" from "unknown".
  assert.equal(countTrajectories({}), 0);
  assert.equal(countTrajectories({ trajectorySummaries: { a: {}, b: {} } }), 2);
  assert.equal(countTrajectories({ trajectory_summaries: { a: {} } }), 1);
  assert.equal(countTrajectories({ trajectorySummaries: [] }), undefined);
  assert.equal(countTrajectories({ trajectorySummaries: null }), undefined);
  assert.equal(countTrajectories([]), undefined);
  assert.equal(countTerminals({}), 0);
  assert.equal(countTerminals({ terminals: [{}] }), 1);
  assert.equal(countTerminals({ terminals: {} }), undefined);
  // The token has 16 characters. Cut to 15 it is refused, and so is one with a `+`.
  const token = 'a-good_token_123';
  assert.equal(bootstrapTokenOf(JSON.stringify({ bootstrapToken: token })), token);
  assert.equal(bootstrapTokenOf(JSON.stringify({ bootstrapToken: token.slice(1) })), undefined);
  assert.equal(bootstrapTokenOf(JSON.stringify({ bootstrapToken: `${token}+` })), undefined);
  assert.equal(bootstrapTokenOf('<html>'), undefined);
});

test('an answer that is too long is not read to its end', async () => {
  // The é takes two bytes in UTF-8, so the limit counts bytes, not characters, and an answer of
  // exactly that size passes.
  assert.equal(await readTextCapped(new Response('é'), 2), 'é');
  assert.equal(await readTextCapped(new Response(), 0), '');
  let isCancelled = false;
  // Chunks of 1000 bytes pass the limit of 10000 with the eleventh. The stream never ends by
  // itself, so the reader must cancel it.
  const endless = new ReadableStream({
    pull: (controller) => controller.enqueue(new Uint8Array(1000)),
    cancel: () => {
      isCancelled = true;
    },
  });
  await assert.rejects(readTextCapped(new Response(endless), 10_000), {
    message: 'the answer is over 10000 bytes',
  });
  assert.equal(isCancelled, true);
});
