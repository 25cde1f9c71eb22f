/*
 * Tests the way of an ssh prompt from the askpass program through the relay's socket to the `ask`
 * callback and back. `askAsSsh` runs the installed program as a child process, while `send` writes
 * to the socket directly, for requests the program wouldn't make. Before each test a relay starts
 * in a new folder, and each test that expects prompts sets `ask` to play the user.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdtempSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, test } from 'node:test';
import { restoreEnvironment } from '../../../test/environment.ts';
import { answerText, promptKind, type SshPrompt, type SshPromptAnswer } from './prompts.ts';
import { AskpassRelay } from './relay.ts';

restoreEnvironment();

let userDataDir: string;
let relay: AskpassRelay;
let ask: (prompt: SshPrompt) => Promise<SshPromptAnswer>;

/**
 * The wrapper function looks `ask` up at each prompt, so a test can set or change it after the
 * relay has started.
 */
const start = () =>
  AskpassRelay.start({ nodeBinary: process.execPath, ask: (prompt) => ask(prompt) }, userDataDir);

beforeEach(async () => {
  delete process.env.XDG_RUNTIME_DIR;
  userDataDir = mkdtempSync(join(tmpdir(), 'askpass-'));
  relay = await start();
});
afterEach(async () => {
  await relay.dispose();
  rmSync(userDataDir, { recursive: true });
});

/** Prompts as ssh does, by running the askpass program. */
async function askAsSsh(message: string, hint?: string) {
  // Node refuses to start with an unknown option in NODE_OPTIONS, so the program runs only because
  // its wrapper script unsets the variable.
  const env = relay.env({ ...process.env, NODE_OPTIONS: '--for-another-node' });
  if (hint) env.SSH_ASKPASS_PROMPT = hint;
  const child = spawn(env.SSH_ASKPASS ?? '', [message], {
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Both are awaited together, as output may still arrive after the exit, and an `exit` event that
  // came while only the output was awaited would be missed.
  const [[status], output] = await Promise.all([once(child, 'exit'), text(child.stdout)]);
  return { status, output };
}

/** Sends raw bytes to the relay and returns its whole reply. */
async function send(request: string | Buffer): Promise<string> {
  const socket = connect(relay.socketPath);
  socket.on('error', () => {});
  socket.write(request);
  // A connection that breaks reads as an empty reply, the same as one that the relay closes
  // without an answer.
  return text(socket).catch(() => '');
}

test("ssh gets the user's answers, and a second prompt for the same secret counts as a retry", async () => {
  const seen: Omit<SshPrompt, 'signal'>[] = [];
  // The signal is left out, as it can't be compared with the expected prompts.
  ask = async ({ signal: _, ...prompt }) => {
    seen.push(prompt);
    return prompt.kind === 'confirm'
      ? { kind: 'confirm', yes: true }
      : { kind: 'secret', text: 'pässword "1"' };
  };
  const secret = { status: 0, output: 'pässword "1"\n' };
  assert.deepEqual(await askAsSsh("me@box's password: "), secret);
  assert.deepEqual(await askAsSsh("me@box's password: "), secret);
  assert.deepEqual(await askAsSsh('Code: '), secret);
  // The question's ending lies beyond the 2000 characters that are shown, so the prompt is
  // recognized as a confirmation only if its kind is taken from the whole text.
  const question = `${'x'.repeat(3000)}\nSure (yes/no/[fingerprint])? `;
  assert.deepEqual(await askAsSsh(question), { status: 0, output: 'yes\n' });
  assert.deepEqual(seen, [
    { kind: 'secret', message: "me@box's password: ", retry: false },
    { kind: 'secret', message: "me@box's password: ", retry: true },
    { kind: 'secret', message: 'Code: ', retry: false },
    { kind: 'confirm', message: `${'x'.repeat(2000)}…`, retry: false },
  ]);
});

test('when the user cancels, listeners hear of it before ssh gets no answer', async () => {
  const events: unknown[] = [];
  relay.on('prompt', (open) => events.push(open));
  relay.on('cancel', (byUser) => events.push(`cancel ${byUser}`));
  ask = async () => ({ kind: 'cancel' });
  assert.deepEqual(await askAsSsh('Touch the key', 'none'), { status: 1, output: '' });
  // A line break would cut the answer short for ssh, so `answerText` drops the text. Nobody
  // cancelled here, hence `cancel false`, as with the rejected promise below.
  ask = async () => ({ kind: 'secret', text: 'two\nlines' });
  assert.deepEqual(await askAsSsh('Password: '), { status: 1, output: '' });
  ask = () => Promise.reject(new Error('no window'));
  assert.deepEqual(await askAsSsh('Password: '), { status: 1, output: '' });
  // Each of the three prompts gives three events: opened, closed, then the cancellation with
  // whether it came from the user.
  assert.deepEqual(
    events,
    ['true', 'false', 'false'].flatMap((byUser) => [true, false, `cancel ${byUser}`]),
  );
});

test('prompts are shown one at a time, and not once ssh has given them up', async () => {
  const shown: SshPrompt[] = [];
  const isShown = Promise.withResolvers<void>();
  const first = Promise.withResolvers<SshPromptAnswer>();
  ask = (prompt) => {
    shown.push(prompt);
    isShown.resolve();
    return shown.length === 1 ? first.promise : Promise.resolve({ kind: 'confirm', yes: false });
  };
  const { VELMORA_SSH_ASKPASS_TOKEN: token } = relay.env({});
  const answers = [send(`${JSON.stringify({ token, message: 'first' })}\n`)];
  // The first prompt has to be open before the others are sent, so that they must wait behind it.
  await isShown.promise;
  // This helper disconnects at once. Its socket is closed when the relay has noticed.
  const gone = connect(relay.socketPath).resume();
  gone.end(`${JSON.stringify({ token, message: 'gone' })}\n`);
  await once(gone, 'close');
  // An empty line is no valid request and gets an empty reply. Waiting for it puts one more
  // exchange with the relay between the lost connection and the next prompt.
  await send('\n');
  answers.push(send(`${JSON.stringify({ token, kind: 'confirm', message: 'last' })}\n`));
  // Until now the first prompt has held up the queue. Its answer lets `last` through, while `gone`
  // must be skipped.
  first.resolve({ kind: 'secret', text: 'yes' });
  assert.deepEqual(await Promise.all(answers), ['{"answer":"yes"}\n', '{"answer":"no"}\n']);
  assert.deepEqual(
    shown.map(({ message }) => message),
    ['first', 'last'],
  );
});

test('a program without the token gets no reply', async () => {
  ask = async () => ({ kind: 'secret', text: 'secret' });
  const { VELMORA_SSH_ASKPASS_TOKEN: token = '' } = relay.env({});
  const request = (fields: object) => JSON.stringify({ token, ...fields });
  // Spaces after the JSON don't change its meaning, so only the length differs: 8192 characters
  // before the line break are accepted, 8193 are not.
  const padded = (length: number) => request({}).padEnd(length);
  assert.equal(await send(`${padded(8192)}\n`), '{"answer":"secret"}\n');
  // The `é` token has 64 characters but 128 bytes, so its length depends on how it is counted. The
  // token in an array would equal the right one if it were turned into a string. `null` is valid
  // JSON without any fields.
  for (const bad of [
    padded(8193),
    request({ token: 'f'.repeat(64) }),
    request({ token: 'é'.repeat(64) }),
    request({ token: [token] }),
    'null',
    token,
  ]) {
    assert.equal(await send(`${bad}\n`), '');
  }
});

test('disposing of the relay closes its prompts, its socket and its connections', async () => {
  const shown = Promise.withResolvers<AbortSignal>();
  ask = ({ signal }) => {
    shown.resolve(signal);
    // The answer comes only after the abort, and though it is a cancellation, the relay must not
    // report it as one.
    return once(signal, 'abort').then(() => ({ kind: 'cancel' }));
  };
  relay.on('cancel', () => assert.fail('Nobody cancelled'));
  const asked = askAsSsh('Password: ');
  const signal = await shown.promise;
  // Two calls at once must both succeed, and `afterEach` disposes of the relay once more.
  await Promise.all([relay.dispose(), relay.dispose()]);
  assert.equal(existsSync(dirname(relay.socketPath)), false);
  // The program sets its exit code to 1 at the start, so a connection closed without a reply ends
  // as no answer.
  assert.deepEqual(await asked, { status: 1, output: '' });
  assert.equal(signal.aborted, true);
});

test('the askpass program is only written to folders where no other user can write', async () => {
  const bin = join(userDataDir, 'bin');
  const [wrapper, helper] = [join(bin, 'vmr-askpass'), join(bin, 'vmr-askpass.cjs')];
  const modes = () => [bin, wrapper, helper].map((path) => lstatSync(path).mode & 0o777);
  const { ino } = statSync(wrapper);
  // Starting again must repair all this: the folder loses the group's write permission, 0o775 to
  // 0o755, and the wrapper goes back to 0o700.
  chmodSync(bin, 0o775);
  chmodSync(wrapper, 0o755);
  rmSync(helper);
  symlinkSync('/etc/passwd', helper);
  await (await start()).dispose();
  assert.deepEqual(modes(), [0o755, 0o700, 0o600]);
  // The wrapper's content was right, so the file is the same one as before, with just its mode
  // changed. The link in place of the helper isn't followed but replaced by a regular file.
  assert.equal(statSync(wrapper).ino, ino);
  assert.equal(lstatSync(helper).isFile(), true);

  chmodSync(userDataDir, 0o777);
  await assert.rejects(start(), {
    message: `Can't answer ssh's prompts: ${userDataDir}: others can write to it.`,
  });
  chmodSync(userDataDir, 0o700);
});

test("ssh's environment leads to the relay, without the hint of another prompt", () => {
  // A hint left over from another prompt would decide the kind: with `confirm`, even a password
  // prompt would be taken for a yes or no question.
  const env = relay.env({ SSH_ASKPASS_PROMPT: 'confirm', DISPLAY: ':1', HOME: '/home/me' });
  assert.equal('SSH_ASKPASS_PROMPT' in env, false);
  assert.equal(env.DISPLAY, ':1');
  assert.equal(env.HOME, '/home/me');
});

test('prompts are told apart, and only fitting answers reach ssh', () => {
  // The hint `none` outweighs the question in the text. Without a hint, the question counts only
  // at the end of the text, where white space may follow it.
  const kinds = [
    promptKind('none', 'Sure (yes/no)?'),
    promptKind('confirm', 'Allow?'),
    promptKind('', 'Sure (yes/no): \n'),
    promptKind('', 'Type (yes/no)? now'),
  ];
  assert.deepEqual(kinds, ['notice', 'confirm', 'confirm', 'secret']);
  // The limit counts bytes, not characters: 511 × 2 + 1 = 1023 bytes still pass, and one more `x`
  // makes 1024, which is refused although the text has just 513 characters.
  const long = 'é'.repeat(511);
  assert.equal(answerText('secret', { kind: 'secret', text: `${long}x` }), `${long}x`);
  assert.equal(answerText('secret', { kind: 'secret', text: `${long}xx` }), undefined);
  assert.equal(answerText('secret', { kind: 'confirm', yes: true }), undefined);
  assert.equal(answerText('notice', { kind: 'confirm', yes: true }), undefined);
});
