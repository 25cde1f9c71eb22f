import { dialog } from 'electron';
import type { GuestContext } from '../configuredGuests.ts';

/** For how long a page that was left asks nothing more, unless somebody touches it. */
const LEFT_FOR_MS = 10_000;

/**
 * Asks the user when a page would rather stay. The engine must know at once and shows no question of its
 * own: a page that nobody asks about would never be left. Agents leave every page.
 */
export function askBeforeLeaving(context: GuestContext): void {
  const { guest, now, guestUserActivation, getParentWindow } = context;
  let leftMs = Number.NEGATIVE_INFINITY;
  const mayLeave = () => {
    const window = getParentWindow();
    if (!window || context.isOpenerCurrentlyAgentControlled()) return true;
    // It may have itself left all the time, and each question stops the whole application.
    if (now() - leftMs < LEFT_FOR_MS && guestUserActivation.lastInputMs() < leftMs) return true;
    const answer = dialog.showMessageBoxSync(window, {
      type: 'question',
      title: 'Leave site?',
      message: 'Changes you made may not be saved.',
      buttons: ['Leave', 'Stay'],
      cancelId: 1,
    });
    if (answer === 0) leftMs = now();
    return answer === 0;
  };
  guest.on('will-prevent-unload', (event) => {
    if (mayLeave()) event.preventDefault();
  });
}
