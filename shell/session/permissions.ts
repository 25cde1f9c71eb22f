import type { BrowserContext, Engine } from '../engine/engine.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { pageScript } from '../page/pageScripts.ts';

type RequestHandler = Parameters<Electron.Session['setPermissionRequestHandler']>[0];
type CheckHandler = Parameters<Electron.Session['setPermissionCheckHandler']>[0];
type DeviceHandler = Parameters<Electron.Session['setDevicePermissionHandler']>[0];
type Asked<H extends (...args: never[]) => unknown> = Parameters<H>;
type Request = Asked<NonNullable<RequestHandler>>;
type Check = Asked<NonNullable<CheckHandler>>;

interface Wish {
  permission: string;
  mediaTypes?: ('audio' | 'video')[];
}
interface Question {
  permission: string;
  mediaType?: 'audio' | 'video';
}

/** Chromium's own refusals stick, so it never gets to refuse anything itself. */
const GRANTED = [
  'geolocation',
  'notifications',
  'camera',
  'microphone',
  'clipboard-read',
  'clipboard-write',
  'midi',
  'idle-detection',
  'window-management',
  'persistent-storage',
  'screen-wake-lock',
  'keyboard-lock',
  'pointer-lock',
  'local-fonts',
  'storage-access',
  'display-capture',
];

export function grantAll({ browser }: Engine, { id: browserContextId }: BrowserContext): void {
  for (const name of GRANTED) {
    const permission = { name };
    browser.post('Browser.setPermission', { permission, setting: 'granted', browserContextId });
  }
}

/** What the application has to say about the wishes of a session's pages. Without it all is granted. */
export class Permissions {
  requestHandler: RequestHandler = null;
  checkHandler: CheckHandler = null;
  deviceHandler: DeviceHandler = null;
  /** Requests that the application still thinks about, and those it has decided since. */
  #pending = new Map<number, boolean | undefined>();
  #lastId = 0;

  serve(page: Page): void {
    page.sessions.prepare((session) => {
      const source = pageScript('../session/permissions.page.ts', 'guardPermissions');
      session.post('Page.addScriptToEvaluateOnNewDocument', { source });
    });
    page.questions.answer('permission', (wish: Wish, frame) => this.request(page, wish, frame));
    page.questions.answer('permission-answer', ({ id }: { id: number }) => {
      const answer = this.#pending.get(id);
      if (answer !== undefined) this.#pending.delete(id);
      return answer ?? id;
    });
    page.questions.answer('permission-check', (question: Question, frame) =>
      this.check(page, question, frame),
    );
  }

  /** The answer, or the number under which it can be asked for later. */
  request(page: Page, { permission, mediaTypes }: Wish, frame: WebFrameMain): boolean | number {
    if (!this.requestHandler) return true;
    const { url, parent } = frame;
    const details = {
      requestingUrl: url,
      isMainFrame: !parent,
      ...(mediaTypes && { mediaTypes, securityOrigin: frame.origin }),
    };
    this.#lastId += 1;
    const id = this.#lastId;
    this.#pending.set(id, undefined);
    const decide = (granted: boolean) => {
      if (this.#pending.has(id)) this.#pending.set(id, granted);
    };
    this.requestHandler(page.contents, permission as Request[1], decide, details);
    const answer = this.#pending.get(id);
    if (answer === undefined) return id;
    this.#pending.delete(id);
    return answer;
  }

  check(page: Page, { permission, mediaType }: Question, frame: WebFrameMain): boolean {
    if (!this.checkHandler) return true;
    const { url, origin, parent } = frame;
    return this.checkHandler(page.contents, permission as Check[1], origin, {
      requestingUrl: url,
      isMainFrame: !parent,
      ...(parent && { embeddingOrigin: parent.origin }),
      ...(mediaType && { mediaType, securityOrigin: origin }),
    });
  }
}
