import { type BaseWindow, dialog } from 'electron';
import { isGuestAgentControlled, isGuestAgentOwned } from '../agentControl.ts';
import type { GuestContext } from '../configuredGuests.ts';
import { extractHttpOrigin } from '../urls/webOrigins.ts';

/** How long the user's answer counts, unless they click or type in the page meanwhile. */
const ANSWER_HOLDS_MS = 10_000;
/** Answers "Stay" in a row after which the page stays unasked. Before that the user may still change their mind. */
const MAX_STAYS_IN_A_ROW = 4;

/**
 * Asks the user "Leave site?" when a page's `beforeunload` handler wants to keep them. Electron needs the answer
 * at once, so the message box blocks the whole application. Hence the limits, as a page can ask without end.
 */
export function askBeforeUnload(context: GuestContext): void {
  const { guest, guestUserActivation, getParentWindow } = context;
  const last = { isLeft: false, stays: 0, answeredMs: -Infinity, inputMs: 0 };

  const isAnswered = () =>
    performance.now() - last.answeredMs < ANSWER_HOLDS_MS &&
    guestUserActivation.lastInputMs() === last.inputMs;

  const isLeftByUser = (window: BaseWindow) => {
    if (!isAnswered()) last.stays = 0;
    else if (last.isLeft || last.stays >= MAX_STAYS_IN_A_ROW) return last.isLeft;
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
    // Nobody is asked about a hidden tab: the user's own keeps what they haven't saved, an agent's is left.
    if (tab && !tab.visible) return isGuestAgentOwned(guest.id);
    return isLeftByUser(window);
  };
  guest.on('will-prevent-unload', (event) => {
    if (mayLeave()) event.preventDefault();
  });
}
