import type { HubWindow } from '../../windows/registry.ts';
import type { WcvZOrderController } from '../zOrderController.ts';

/** Reconciles whenever the registry tells of a change that matters. */
export function followRegistry(_controller: WcvZOrderController): void {}

export function attachWindowHooks(_controller: WcvZOrderController, _window: HubWindow): void {}

/** Runs the callback once: when the window closes, the controller ends, or the result is called. */
export function onWinClosed(
  controller: WcvZOrderController,
  window: HubWindow,
  callback: () => void,
): () => void {
  const run = () => {
    if (!controller.disposers.delete(run)) return;
    window.off('closed', run);
    callback();
  };
  controller.disposers.add(run);
  window.on('closed', run);
  return run;
}

export function dispose(_controller: WcvZOrderController): void {}
