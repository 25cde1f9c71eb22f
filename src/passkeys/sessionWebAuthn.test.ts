/*
 * Runs the session configurator on real Electron sessions and looks at what it leaves behind:
 * preload scripts, listeners, and the answer to a choice of account. A choice is started by
 * emitting `select-webauthn-account` on the session, with a callback that collects what the
 * listener answers. The message box and the parent window are replaced through the configurator's
 * options, so no user is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BaseWindow, type Session, session, type WebAuthnAccount } from 'electron';
import { formatWebAuthnAccountLabel } from './accountChooser.ts';
import { createWebAuthnSessionConfigurator } from './sessionWebAuthn.ts';

const account = (credentialId: string): WebAuthnAccount => ({ credentialId });

/** Makes the session ask for an account, as Electron does, and returns all answers. */
async function select(configured: Session, accounts: WebAuthnAccount[]) {
  const answers: (string | null | undefined)[] = [];
  const details = { relyingPartyId: '', accounts, frame: null };
  const answered = Promise.withResolvers<void>();
  // The listener answers after an asynchronous choice, so `emit` returns before there is an
  // answer.
  configured.emit('select-webauthn-account', {}, details, (id?: string | null) => {
    answers.push(id);
    answered.resolve();
  });
  await answered.promise;
  return answers;
}

test("each session is set up once, and the logging library's script is removed each time", () => {
  const configure = createWebAuthnSessionConfigurator();
  const guests = session.fromPartition('guests');
  const { defaultSession } = session;
  const kept = ['/my-electron-log-preload.js', 'C:\\log\\other.js'];
  const removed = ['C:\\log\\Electron-Log-Preload.JS', 'electron-log-preload.js'];
  // Guests go through three rounds, each adding five scripts of which two are kept, so 3 × 2 = 6
  // remain besides the configurator's own. The default session gets one round and keeps all five,
  // as nothing is removed there.
  for (const target of [guests, defaultSession]) {
    for (let round = 0; round < 3; round++) {
      for (const filePath of [...kept, ...removed]) {
        target.registerPreloadScript({ type: 'frame', filePath });
      }
      target.registerPreloadScript({
        type: 'frame',
        id: `electron-log-preload`,
        filePath: '/x.js',
      });
      configure(target);
      if (target === defaultSession) break;
    }
    assert.equal(target.listenerCount('select-webauthn-account'), 1);
  }
  const paths = guests.getPreloadScripts().map(({ filePath }) => filePath);
  const own = paths.filter((path) => path.endsWith('guestWebAuthn.page.js'));
  assert.equal(own.length, 1);
  assert.deepEqual(
    paths.filter((path) => !own.includes(path)),
    [...kept, ...kept, ...kept],
  );
  assert.equal(defaultSession.getPreloadScripts().length, 5);
});

test('the page gets exactly one answer to its choice of account', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const window = { isDestroyed: () => false } as BaseWindow;
  const three = ['a', 'b', 'c'].map(account);
  const box = (answer: () => Promise<number>) => ({
    isHeadless: false,
    getParentWindow: () => window,
    showMessageBox: answer,
  });
  const never = box(() => assert.fail('asks somebody'));
  // With one account or none, and in headless mode, the box must not open. Otherwise its result is
  // an index into the accounts: 1 picks `b`, while 3 and -1 lie outside the three and count as no
  // choice.
  const cases: [options: object, accounts: WebAuthnAccount[], answer: string | null][] = [
    [never, [], null],
    [never, [account('a')], 'a'],
    [{ ...never, isHeadless: true }, three, 'a'],
    [{ ...never, getParentWindow: () => undefined }, three, null],
    [box(async () => 1), three, 'b'],
    [box(async () => 3), three, null],
    [box(async () => -1), three, null],
    [box(() => Promise.reject(new Error('no box'))), three, null],
  ];
  for (const [index, [options, accounts, answer]] of cases.entries()) {
    // Each case needs a session of its own. Every new configurator has its own record of sessions,
    // so a shared one would get a second listener and a second answer.
    const asked = session.fromPartition(`asked-${index}`);
    createWebAuthnSessionConfigurator(options)(asked);
    assert.deepEqual(await select(asked, accounts), [answer], `case ${index}`);
  }
  // Just the rejected box may warn. The configurator turns a failed choice into `null`, so in the
  // cases that expect `null` a box opened by mistake would show up here.
  assert.equal(warn.mock.callCount(), 1);
});

test('an account is labelled with its names', () => {
  const cases: [name: string | undefined, displayName: string | undefined, label: string][] = [
    ['ann', ' Ann Lee ', 'Ann Lee (ann)'],
    [' bob ', undefined, 'bob'],
    ['', 'Bob', 'Bob'],
    ['Bob', 'Bob ', 'Bob'],
    [' ', ' ', 'Account 3'],
  ];
  // The 2 is an index from zero, hence `Account 3` when both names are blank.
  for (const [name, displayName, label] of cases) {
    assert.equal(formatWebAuthnAccountLabel({ name, displayName }, 2), label);
  }
});
