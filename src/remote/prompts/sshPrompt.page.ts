// Preload script of the prompt window, whose page has no scripts of its own.
import { ipcRenderer } from 'electron';
import {
  ARMING_MS,
  CANCEL_PROMPT,
  ELEMENT_IDS,
  MAX_ANSWER_BYTES,
  SHOW_PROMPT,
  type SshPromptPayload,
  SUBMIT_ANSWER,
} from './promptMessages.ts';

// Once per load is enough, as a reload runs this script anew. A second call in the same page would
// add each listener twice, and one click would submit twice.
ipcRenderer.once(SHOW_PROMPT, (_event, payload: SshPromptPayload) => fill(payload));

function fill({ label, title, message, retry }: SshPromptPayload): void {
  const element = (name: keyof typeof ELEMENT_IDS) => document.getElementById(ELEMENT_IDS[name]);
  const field = element('answer');
  const tooLong = element('tooLong');
  const texts = { label, title, message };
  if (!(field instanceof HTMLInputElement) || !tooLong) return;

  // Set as text, never as HTML: the host can choose most of it.
  for (const [name, text] of Object.entries(texts)) {
    const place = element(name as keyof typeof texts);
    if (place) place.textContent = text;
  }
  element('message')?.toggleAttribute('hidden', message === '');
  element('retry')?.toggleAttribute('hidden', !retry);

  // Doubles as the flag that submit checks, so early keys neither enter text nor send it.
  // Cancelling isn't held back.
  field.readOnly = true;
  setTimeout(() => {
    field.readOnly = false;
  }, ARMING_MS);

  const submit = () => {
    if (field.readOnly) return;
    // The limit counts bytes, not characters: "é" takes two.
    const isTooLong = new TextEncoder().encode(field.value).length > MAX_ANSWER_BYTES;
    tooLong.toggleAttribute('hidden', !isTooLong);
    if (!isTooLong) void ipcRenderer.invoke(SUBMIT_ANSWER, field.value);
  };
  const cancel = () => void ipcRenderer.invoke(CANCEL_PROMPT);
  element('submit')?.addEventListener('click', submit);
  element('cancel')?.addEventListener('click', cancel);
  document.addEventListener('keydown', ({ key, target, repeat }) => {
    // Enter counts only in the field, so that on a focused Cancel button it doesn't submit. A held
    // key sends no second answer.
    if (key === 'Escape') cancel();
    else if (key === 'Enter' && target === field && !repeat) submit();
  });
  field.focus();
}
