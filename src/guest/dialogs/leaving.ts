import { dialog } from 'electron';
import { atMostIn } from '../../util/perSecond.ts';
import type { GuestContext } from '../configuredGuests.ts';

/** For how long a page that was left asks nothing more, unless somebody touches it. */
const LEFT_FOR_MS = 10_000;
/** After more answers "Stay" within this time the page stays without a question, for as long again. */
const MAX_STAYS = 3;
const STAYS_PERIOD_MS = 10_000;

/**
 * Asks the user when a page would rather stay. The engine must know at once and shows no question of its
 * own: a page that nobody asks about would never be left. Agents leave every page.
 */
export function askBeforeLeaving(context: GuestContext): void {
  const { guest, now, guestUserActivation, getParentWindow } = context;
  let leftMs = Number.NEGATIVE_INFINITY;
  let insistedMs = Number.NEGATIVE_INFINITY;
  const mayTryAgain = atMostIn(STAYS_PERIOD_MS, MAX_STAYS);
  const mayLeave = () => {
    const window = getParentWindow();
    if (!window || context.isOpenerCurrentlyAgentControlled()) return true;
    // It may have itself left all the time, and each question stops the whole application.
    if (now() - leftMs < LEFT_FOR_MS && guestUserActivation.lastInputMs() < leftMs) return true;
    if (Math.abs(now() - insistedMs) < STAYS_PERIOD_MS) return false;
    const answer = dialog.showMessageBoxSync(window, {
      type: 'question',
      title: 'Leave site?',
      message: 'Changes you made may not be saved.',
      buttons: ['Leave', 'Stay'],
      cancelId: 1,
    });
    if (answer === 0) leftMs = now();
    else if (!mayTryAgain()) insistedMs = now();
    return answer === 0;
  };
  guest.on('will-prevent-unload', (event) => {
    if (mayLeave()) event.preventDefault();
  });
}
