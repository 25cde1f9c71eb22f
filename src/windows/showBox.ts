import { type BaseWindow, dialog, type MessageBoxOptions } from 'electron';

/**
 * Shows a message box on a window, and gives the number of the pressed button. It goes with the window,
 * which it could outlive on some systems, and with its signal; both count as a cancel.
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
