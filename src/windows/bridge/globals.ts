/*
 * Builds the objects of functions that a Hub page can call, from tables that describe each member
 * by its kind. `createGlobals` picks the tables by the page's arguments, `createApi` walks a table
 * and its nested objects, and `createMember` turns an entry into a function that invokes, sends or
 * subscribes through `ipcRenderer`. Members of kind 'own' come from the implementations written
 * out here. What has to be remembered between calls, such as a count of subscribers or the newest
 * `seq`, lives in closures.
 */
import type { WebFrame, WebUtils } from 'electron';
import { commonGlobals, localGlobals, type Member, type Members, sshGlobals } from './channels.ts';
import { type Api, type Callback, type PageMessages, subscribe } from './messages.ts';
import {
  CUSTOM_WINDOW_CONTROLS_ARG,
  isRemotePage,
  WCV_THREE_LAYER_STACK_ARG,
} from './pageArguments.ts';
import { openSettingsResultOf } from './replies.ts';
import { SCRIPT_JAIL_PROTOCOL_VERSION } from './scriptJailPort.ts';
import { createLocalSshRemoteAPI, createRemoteSshRemoteAPI } from './sshRemote.ts';

interface PageElectron {
  ipcRenderer: PageMessages;
  webFrame: Pick<WebFrame, 'getZoomFactor'>;
  webUtils: Pick<WebUtils, 'getPathForFile'>;
}

/** The objects that a Hub page gets on its `window`, by name. The page's arguments decide which ones. */
export function createGlobals(electron: PageElectron, pageArguments: readonly string[]) {
  const { ipcRenderer } = electron;
  const remote = isRemotePage(pageArguments);
  // The tables decide what is exposed: an implementation in here reaches the page only if the
  // chosen table lists an 'own' member of that name.
  const own: Record<string, Api> = {
    electronNative: ownElectronNative(electron, pageArguments, remote),
    sshRemote: remote
      ? createRemoteSshRemoteAPI(ipcRenderer)
      : createLocalSshRemoteAPI(ipcRenderer),
    vmrComputerPreview: { openPermissionSettings: openPermissionSettings(ipcRenderer) },
  };
  // The spread is shallow, so a global in the second table would replace a common one of the same
  // name as a whole.
  const globals: Record<string, Members> = {
    ...commonGlobals,
    ...(remote ? sshGlobals : localGlobals),
  };
  return Object.entries(globals).map(
    ([name, members]) => [name, createApi(ipcRenderer, members, own[name])] as const,
  );
}

function createApi(ipcRenderer: PageMessages, members: Members, own: Api = {}): Api {
  const api: Api = {};
  for (const [name, member] of Object.entries(members)) {
    // An 'own' member without a value is left out, so that the page doesn't see a key that holds
    // undefined.
    const value = member.kind === 'own' ? own[name] : createMember(ipcRenderer, member, own);
    if (value !== undefined) api[name] = value;
  }
  return api;
}

type CalledMember = Exclude<Member, { kind: 'own' }>;

function createMember(ipcRenderer: PageMessages, member: CalledMember, own: Api) {
  switch (member.kind) {
    case 'invoke': {
      const { channel, args, convert } = member;
      return async (...given: unknown[]) => {
        const reply = await ipcRenderer.invoke(channel, ...sent(given, args));
        return convert ? convert(reply) : reply;
      };
    }
    case 'command':
      return (...given: unknown[]) => {
        // The caller gets neither reply nor error. Without the catch, a failing handler would
        // cause an unhandled rejection.
        ipcRenderer.invoke(member.channel, ...sent(given, member.args)).catch(() => {});
      };
    case 'one-way':
      // The promise resolves once the message is sent, not when it has been handled. Arguments
      // that can't be cloned reject it instead of throwing.
      return async (...given: unknown[]) => {
        ipcRenderer.send(member.channel, ...sent(given, member.args));
      };
    case 'push': {
      const { channel, convert } = member;
      return (callback: Callback) =>
        subscribe(ipcRenderer, channel, (value) => callback(convert ? convert(value) : value));
    }
    case 'counted':
      return countedSubscription(ipcRenderer, member.channel, member.state);
    case 'object':
      // Nested objects share the `own` record of their global, so 'own' members are found by their
      // bare name at any depth.
      return createApi(ipcRenderer, member.members, own);
  }
}

/** Cuts the arguments to the channel's number, without trailing undefined ones. */
function sent(given: unknown[], most: number): unknown[] {
  // With `most` 2, [1, undefined, 3] is first cut to [1, undefined]; the last defined index is 0,
  // so [1] is sent. If nothing is defined, the index is -1 and the result is empty.
  const last = given.slice(0, most).findLastIndex((value) => value !== undefined);
  return given.slice(0, last + 1);
}

function countedSubscription(ipcRenderer: PageMessages, channel: string, state: string) {
  let subscribers = 0;
  return (callback: Callback) => {
    subscribers += 1;
    // Only the step from 0 to 1 subscribers sends true, and only the step back to 0 sends false.
    if (subscribers === 1) ipcRenderer.send(state, true);
    const unsubscribe = subscribe(ipcRenderer, channel, (value) => callback(value));
    let subscribed = true;
    return () => {
      // A second call would lower the count again, and could send false while others still listen.
      if (!subscribed) return;
      subscribed = false;
      unsubscribe();
      subscribers -= 1;
      if (subscribers === 0) ipcRenderer.send(state, false);
    };
  };
}

function ownElectronNative(
  { ipcRenderer, webFrame, webUtils }: PageElectron,
  pageArguments: readonly string[],
  remote: boolean,
): Api {
  return {
    // The value is a factor, 1.5 for 150%, despite the member's name.
    getZoomLevel: () => webFrame.getZoomFactor(),
    getPathForFile: (file: File) => webUtils.getPathForFile(file),
    customWindowControls: pageArguments.includes(CUSTOM_WINDOW_CONTROLS_ARG) || undefined,
    scriptJailProtocol: SCRIPT_JAIL_PROTOCOL_VERSION,
    subscribeWebviewSecurityState: (webContentsId: number, callback: Callback) =>
      subscribeSecurityState(ipcRenderer, webContentsId, callback),
    // Written out because a 'push' member hands on a single value, and this event has two.
    onWebviewOpenNewTab: (callback: Callback) =>
      subscribe(ipcRenderer, 'webview:open-new-tab', (url, guestId) => callback(url, guestId)),
    isThreeLayerStack: pageArguments.includes(WCV_THREE_LAYER_STACK_ARG),
    // Paths on an SSH host mean nothing to the local file manager.
    revealInFilePicker: remote ? async () => {} : undefined,
  };
}

/** Follows a page's security state. The first reply and the events may arrive in any order: a higher `seq` is newer. */
function subscribeSecurityState(
  ipcRenderer: PageMessages,
  webContentsId: number,
  callback: Callback,
) {
  let subscribed = true;
  let latest = 0;
  const deliver = (value: unknown) => {
    const state = value as { webContentsId: number; seq: number } | null | undefined;
    // Events for other pages share the channel. If an event with `seq` 5 overtakes a reply with 4,
    // the reply is dropped. A null value or a missing `seq` fails the comparisons too.
    if (!subscribed || state?.webContentsId !== webContentsId || !(state.seq > latest)) return;
    latest = state.seq;
    callback(state);
  };
  // Subscribing before asking leaves no gap in which a change could be missed. If the question
  // fails, the events still count.
  const unsubscribe = subscribe(ipcRenderer, 'webview:security-state-changed', deliver);
  ipcRenderer.invoke('webview:get-security-state', webContentsId).then(deliver, () => {});
  return () => {
    // `unsubscribe` can't recall the pending question, so the flag keeps its late reply from the
    // callback.
    subscribed = false;
    unsubscribe();
  };
}

const openPermissionSettings = (ipcRenderer: PageMessages) => async (pane: unknown) => {
  // Other values reject the page's promise before a message is sent.
  if (pane !== 'accessibility' && pane !== 'screenRecording') {
    throw new Error('openPermissionSettings: unknown pane');
  }
  return openSettingsResultOf(await ipcRenderer.invoke('computer-permissions:open-settings', pane));
};
