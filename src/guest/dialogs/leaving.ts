import { type BaseWindow, dialog } from 'electron';
import { isGuestAgentControlled, isGuestAgentOwned } from '../agentControl.ts';
import type { GuestContext } from '../configuredGuests.ts';
import { extractHttpOrigin } from '../urls/webOrigins.ts';

/** How long an answer holds, unless the user clicks or types in the page meanwhile. */
const ANSWER_HOLDS_MS = 10_000;
/** A "Stay" only holds when said this often in a row: the user may want to leave after all. */
const STAYS_UNTIL_HELD = 4;

/**
 * Asks the user when a page would rather stay. The engine must know at once and shows no question of its own,
 * so this one stops the whole application, and a page could ask without end.
 */
export function askBeforeLeaving(context: GuestContext): void {
  const { guest, guestUserActivation, getParentWindow } = context;
  const last = { isLeft: false, stays: 0, answeredMs: -Infinity, inputMs: 0 };

  const isAnswered = () =>
    performance.now() - last.answeredMs < ANSWER_HOLDS_MS &&
    guestUserActivation.lastInputMs() === last.inputMs;

  const isLeftByUser = (window: BaseWindow) => {
    if (!isAnswered()) last.stays = 0;
    else if (last.isLeft || last.stays >= STAYS_UNTIL_HELD) return last.isLeft;
    const answer = dialog.showMessageBoxSync(window, {
      type: 'question',
      title: 'Leave site?',
      message: `Leave ${extractHttpOrigin(guest.getURL()) ?? 'this page'}?`,
      detail: 'Changes you made may not be saved.',
      buttons: ['Leave', 'Stay'],
      cancelId: 1,
    });
    last.isLeft = answer === 0;
    last.stays++;
    last.answeredMs = performance.now();
    last.inputMs = guestUserActivation.lastInputMs();
    return last.isLeft;
  };

  const mayLeave = () => {
    const window = getParentWindow();
    const tab = context.getTab?.();
    const isUsers = !tab?.remoteControlActive && !isGuestAgentControlled(guest.id);
    if (!window || !isUsers) return true;
    // The user is elsewhere: a hidden tab of theirs keeps what they haven't saved.
    if (tab && !tab.visible) return isGuestAgentOwned(guest.id);
    return isLeftByUser(window);
  };
  guest.on('will-prevent-unload', (event) => {
    if (mayLeave()) event.preventDefault();
  });
}
