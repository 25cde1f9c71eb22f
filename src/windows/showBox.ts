import { type BaseWindow, dialog, type MessageBoxOptions } from 'electron';

/** Resolves once the last queued box has closed, by the window or other object that the boxes share. */
const lastBoxes = new WeakMap<object, Promise<void>>();

/** Whether a queued box waits or shows on a window, which has no focus itself then. */
export const hasBox = (window: BaseWindow) => lastBoxes.has(window);

/** Shows a box once all earlier ones with the same `turn` have closed. That is usually their window. */
export function queueBox<T>(turn: object, show: () => Promise<T>): Promise<T> {
  const shown = showAfter(lastBoxes.get(turn), show);
  // The queue must not keep the answer in memory, which may be a password.
  const end = () => {};
  const last = shown.then(end, end);
  lastBoxes.set(turn, last);
  void last.then(() => {
    if (lastBoxes.get(turn) === last) lastBoxes.delete(turn);
  });
  return shown;
}

async function showAfter<T>(
  earlier: Promise<unknown> | undefined,
  show: () => Promise<T>,
): Promise<T> {
  if (earlier) await earlier;
  return show();
}

/**
 * Shows a message box on a window after the window's earlier ones, and resolves with the index of the pressed button.
 * A click meant for one of them could otherwise answer another.
 */
export const showBox = (window: BaseWindow, options: MessageBoxOptions): Promise<number> =>
  queueBox(window, () => showBoxNow(window, options));

/**
 * Shows a message box at once, for callers within `queueBox`. The box closes with its window, which not all systems do
 * by themselves, and when `signal` aborts. Both count as the cancel button.
 */
export async function showBoxNow(
  window: BaseWindow,
  { signal, ...options }: MessageBoxOptions,
): Promise<number> {
  if (window.isDestroyed() || signal?.aborted) return options.cancelId ?? 0;
  const closed = new AbortController();
  const close = () => closed.abort();
  window.once('closed', close);
  const signals = signal ? [closed.signal, signal] : [closed.signal];
  try {
    const box = { ...options, signal: AbortSignal.any(signals) };
    return (await dialog.showMessageBox(window, box)).response;
  } finally {
    window.off('closed', close);
  }
}
