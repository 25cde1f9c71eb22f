/*
 * Compares titles for prompts in ssh's wording and in a host's, each with and without marking of
 * host prompts. The tables hold both expected titles per text, and one loop runs them all with the
 * label `devbox`. A second test bounds the time and length of titles for long input.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PromptKind } from '../askpass/prompts.ts';
import { promptTitle } from './promptTitle.ts';

/**
 * `marked` is the title if this ssh marks the host's prompts, `unmarked` the one if it doesn't,
 * where a prompt's wording proves nothing about its source.
 */
type Titles = [text: string, marked: string, unmarked: string];

/**
 * A mark counts only if it contains an @, so `(devbox)` is treated as plain text. `card` names no
 * key or quoted token, so the label is used. `token` is also a code word, and those are tested
 * before "pin", while `pincode` fails the word boundary.
 */
const SECRETS: Titles[] = [
  ["me@devbox's password: ", 'Password for me@devbox', 'Password for devbox'],
  ['(me@devbox) Password: ', 'Password for me@devbox', 'Password for devbox'],
  [
    '(me@devbox) Verification code: ',
    'Verification code for me@devbox',
    'Verification code for devbox',
  ],
  ['(devbox) Password: ', 'Password for devbox', 'Password for devbox'],
  [
    "Enter passphrase for key '/home/me/.ssh/id_ed25519': ",
    'Passphrase for id_ed25519',
    'Passphrase for devbox',
  ],
  [
    'Enter PIN for ECDSA-SK key /home/me/.ssh/id_ecdsa_sk: ',
    'PIN for id_ecdsa_sk',
    'PIN for devbox',
  ],
  ["Enter PIN for 'My Token': ", 'PIN for My Token', 'PIN for devbox'],
  ['Enter PIN for card: ', 'PIN for devbox', 'PIN for devbox'],
  ['Enter PIN for token: ', 'Verification code for devbox', 'Verification code for devbox'],
  [
    "Enter me@devbox's old password: ",
    'Current password for me@devbox',
    'Current password for devbox',
  ],
  [
    "Retype me@devbox's new password: ",
    'Confirm new password for me@devbox',
    'Confirm new password for devbox',
  ],
  ["devbox's password: ", 'Password for devbox', 'Password for devbox'],
  ['Your OTP: ', 'Verification code for devbox', 'Verification code for devbox'],
  ['Enter your pincode: ', 'Sign in to devbox', 'Sign in to devbox'],
  ['', 'Sign in to devbox', 'Sign in to devbox'],
];

/**
 * A text marked `(me@devbox)` is the host's even if it copies ssh's question, so `bank` must not
 * reach the title. In ssh's own question, `[devbox]:2222 (…)` loses its remark first and then its
 * brackets.
 */
const QUESTIONS: Titles[] = [
  [
    "The authenticity of host 'devbox (10.0.0.5)' can't be established.\n(yes/no)? ",
    'Trust devbox?',
    'Question from devbox',
  ],
  [
    "The authenticity of host '[devbox]:2222 ([10.0.0.5]:2222)' can't be established. ",
    'Trust devbox:2222?',
    'Question from devbox',
  ],
  [
    "Warning: the ECDSA host key for 'devbox' differs from the key for the IP address '10.0.0.5' ",
    'Connect to devbox anyway?',
    'Question from devbox',
  ],
  [
    "(me@devbox) The authenticity of host 'bank' can't be established. (yes/no)? ",
    'Question from me@devbox',
    'Question from devbox',
  ],
  ['Accept updated hostkeys? (yes/no): ', 'Accept updated host keys?', 'Accept updated host keys?'],
  [
    'Add key /home/me/.ssh/id_ed25519 (work laptop) to agent? ',
    'Add id_ed25519 to ssh-agent?',
    'Add id_ed25519 to ssh-agent?',
  ],
  ['Proceed? (yes/no)? ', 'Question from devbox', 'Question from devbox'],
];

/**
 * A notice gets its fixed title before the text is looked at.
 */
const NOTICES: Titles[] = [
  ["me@devbox's password: ", 'Touch your security key', 'Touch your security key'],
];

test('the title tells what ssh asks for, and has only names that the host has not chosen', () => {
  const tables: [PromptKind, Titles[]][] = [
    ['secret', SECRETS],
    ['confirm', QUESTIONS],
    ['notice', NOTICES],
  ];
  for (const [kind, rows] of tables) {
    for (const [text, ...titles] of rows) {
      // The order of the flags must match the order of the two titles in a row.
      const actual = [true, false].map((marked) => promptTitle(kind, text, 'devbox', marked));
      assert.deepEqual(actual, titles, text);
    }
  }
});

test("a host's long prompts take little time, and a title of one line", () => {
  // Pieces that the patterns and splits look for, repeated to nearly 2000 characters, so that
  // repeated rescanning of the text would show in the time.
  const hostile = ['(', '@', "Enter PIN for '", ' key ', 'verif', "The authenticity of host '"];
  for (const piece of hostile) {
    const text = piece.repeat(2000 / piece.length);
    for (const kind of ['secret', 'confirm'] as const) {
      const times = Array.from({ length: 50 }, () => {
        const started = performance.now();
        promptTitle(kind, text, 'devbox', true);
        return performance.now() - started;
      });
      // The machine may pause during some of them.
      const fastest = Math.min(...times);
      assert.ok(fastest < 0.5, `${fastest} ms for a title`);
    }
  }
  // Uncut, the title would have 14 + 300 characters. The result is one longer than
  // `MAX_TITLE_CHARS`.
  assert.equal(promptTitle('confirm', 'x', 'h'.repeat(300), false).length, 101);
});
