import type { Session, WebContents } from 'electron';
import { onDocumentGone } from '../documentEnd.ts';
import { isHiddenFromItsUser, isOpenedByOther, isUserInControl } from '../userInControl.ts';

const CAMERA_AND_MICROPHONE = 'media';

/** Permissions for pages that their user sees, and that neither an agent nor a remote viewer drives or has opened. */
const PERMISSIONS_IN_CONTROL: ReadonlySet<string> = new Set([
  // These hide the Hub's own surfaces or the user's pointer, or swallow the keys that lead out.
  ...['fullscreen', 'automatic-fullscreen', 'pointerLock', 'keyboardLock'],
  // An agent or a remote viewer would see and hear the room.
  CAMERA_AND_MICROPHONE,
  'clipboard-read',
]);

/** Recording the screen. Electron lets no user choose what is shown, so a page could record everything. */
const RECORDING_PERMISSION = 'display-capture';

/** How often a hidden tab that has asked for the camera is checked for being shown. */
const SHOWN_POLL_MS = 200;

const configuredSessions = new WeakSet<Session>();

/** For each hidden page that has asked for the camera: settles with whether its document is shown at last. */
const untilShownByPage = new WeakMap<WebContents, Promise<boolean>>();

export function shouldDenyGuestPermission(
  page: WebContents | null | undefined,
  permission: string,
): boolean {
  if (permission === RECORDING_PERMISSION) return true;
  if (!page || !PERMISSIONS_IN_CONTROL.has(permission)) return false;
  // The engine lets only focused pages read the clipboard, but is content with an emulated focus.
  const lacksFocus = permission === 'clipboard-read' && !page.isFocused();
  return lacksFocus || isOpenedByOther(page) || !isUserInControl(page);
}

/** Grants whatever `shouldDenyGuestPermission` doesn't deny, as a session without this handler does. */
export function configureSessionAgentPermissionPolicy(session: Session): void {
  if (configuredSessions.has(session)) return;
  configuredSessions.add(session);
  session.setPermissionRequestHandler((page, permission, answer) => {
    const decide = () => answer(!shouldDenyGuestPermission(page, permission));
    // A video call in a new tab asks while it loads, which is before the tab is shown.
    const mayWait = permission === CAMERA_AND_MICROPHONE && page && isHiddenFromItsUser(page);
    if (!mayWait) return decide();
    void untilShown(page).then((isShown) => (isShown ? decide() : answer(false)));
  });
}

function untilShown(page: WebContents): Promise<boolean> {
  const known = untilShownByPage.get(page);
  if (known) return known;
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const settle = (isShown: boolean) => {
    clearInterval(timer);
    unwatch();
    untilShownByPage.delete(page);
    resolve(isShown);
  };
  const timer = setInterval(() => {
    if (!isHiddenFromItsUser(page)) settle(true);
  }, SHOWN_POLL_MS).unref();
  const unwatch = onDocumentGone(page, () => settle(false));
  untilShownByPage.set(page, promise);
  return promise;
}
