import { type BaseWindow, dialog, type MessageBoxOptions } from 'electron';

/**
 * Shows a message box on a window, and resolves with the index of the pressed button. The box closes with its window,
 * which not all systems do by themselves, and when `signal` aborts. Both count as the cancel button.
 */
export async function showBox(
  window: BaseWindow,
  { signal, ...options }: MessageBoxOptions,
): Promise<number> {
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
