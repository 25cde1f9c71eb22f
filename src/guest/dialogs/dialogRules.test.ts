/*
 * Checks the two functions that turn a dialog policy into answers against one table, so that the
 * script within the page and the handling of blocking dialogs are seen to follow the same policy.
 * Each row holds a policy, the configuration expected for the page's script, and the expected
 * answers to the four dialog types.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DialogPolicy } from '../channels/records.ts';
import { type DialogType, dialogAnswerFor, mainWorldConfigFor } from './dialogRules.ts';

test('each policy answers each kind of dialog, or leaves it to the Hub page', () => {
  const yes = { accept: true };
  const no = { accept: false };
  const given = (accept: boolean, promptText: string) => ({ accept, promptText });
  const manual = { action: 'manual', promptText: 'p' } as const;
  const dismissing = { action: 'dismiss' };
  const rows: [policy: Partial<DialogPolicy>, inPage: object, ...native: unknown[]][] = [
    // No policy: the guest is armed because an agent's step runs.
    [{ enabled: false, action: 'accept' }, dismissing, yes, no, no, yes],
    [{}, dismissing, yes, no, no, yes],
    [{ action: 'accept' }, { action: 'accept' }, yes, yes, given(true, 'd'), yes],
    [
      { action: 'accept', promptText: '' },
      { action: 'accept', promptText: '' },
      ...[given(true, ''), given(true, ''), given(true, ''), given(true, '')],
    ],
    [
      manual,
      { ...dismissing, promptText: 'p' },
      ...[undefined, undefined, undefined, given(true, 'p')],
    ],
    [
      { ...manual, fallbackAction: 'dismiss' },
      { ...dismissing, promptText: 'p' },
      ...[given(true, 'p'), given(false, 'p'), given(false, 'p'), given(true, 'p')],
    ],
    [
      { ...manual, fallbackAction: 'accept', fallbackPromptText: 'f' },
      { action: 'accept', promptText: 'f' },
      ...[given(true, 'f'), given(true, 'f'), given(true, 'f'), given(true, 'f')],
    ],
  ];
  // The order matches the last four columns of a row. For the plain manual policy, the first three
  // are undefined, while `beforeunload` is still accepted.
  const types: DialogType[] = ['alert', 'confirm', 'prompt', 'beforeunload'];
  for (const [members, inPage, ...native] of rows) {
    // A row's own `enabled` wins over the default here, as in the first row, whose "accept" then
    // has no effect.
    const policy = { enabled: true, ...members } as DialogPolicy;
    assert.deepEqual(mainWorldConfigFor(policy), inPage);
    // 'd' is the page's own default text. It shows up only where a prompt is accepted and the
    // policy brings no text; an empty text in the policy counts as one.
    const answers = types.map((type) => dialogAnswerFor(policy, type, 'd'));
    assert.deepEqual(answers, native, JSON.stringify(members));
  }
});
