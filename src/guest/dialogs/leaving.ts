import { dialog } from 'electron';
import type { GuestContext } from '../configuredGuests.ts';

/**
 * Whether a page is left that would rather stay. The engine must know at once and shows no question of
 * its own: a page that nobody asks about would never be left. Agents leave every page.
 */
export function mayLeave({
  getParentWindow,
  isOpenerCurrentlyAgentControlled,
}: Pick<GuestContext, 'getParentWindow' | 'isOpenerCurrentlyAgentControlled'>): boolean {
  const window = getParentWindow();
  if (!window || isOpenerCurrentlyAgentControlled()) return true;
  const answer = dialog.showMessageBoxSync(window, {
    type: 'question',
    title: 'Leave site?',
    message: 'Changes you made may not be saved.',
    buttons: ['Leave', 'Stay'],
    cancelId: 1,
  });
  return answer === 0;
}
