/*
 * Connects the permission handlers that an application sets to the questions that pages ask.
 * `grantAll` grants the listed permissions in the browser context, so that Chromium doesn't refuse
 * what the application has allowed. `serve` adds the page script and answers its questions: a
 * check gets a boolean at once, while a request, a device or a passkey may get a number, with
 * which the page asks again until the answer is there. The two handlers are read at each question,
 * so a change also applies to pages already open.
 */
import type { EventEmitter } from 'node:events';
import type { BrowserContext, Engine } from '../engine/engine.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { pageScript } from '../page/pageScripts.ts';
import { type DeviceKind, devices } from './devices.ts';
import { LateAnswers } from './lateAnswers.ts';
import { choosePasskey } from './passkeys.ts';

type RequestHandler = Parameters<Electron.Session['setPermissionRequestHandler']>[0];
type CheckHandler = Parameters<Electron.Session['setPermissionCheckHandler']>[0];
type Asked<H extends (...args: never[]) => unknown> = Parameters<H>;
/**
 * The names come from a page as plain strings, and index 1 of these is the type that a handler
 * expects for them.
 */
type Request = Asked<NonNullable<RequestHandler>>;
type Check = Asked<NonNullable<CheckHandler>>;

interface RequestedPermission {
  permission: string;
  mediaTypes?: ('audio' | 'video')[];
}
interface CheckedPermission {
  permission: string;
  mediaType?: 'audio' | 'video';
}

/**
 * Permissions that Chromium grants to all pages, as it would remember a refusal. `permissions.page.ts` asks the
 * application before a page uses one. It leaves out those that the application always grants, such as "midi".
 */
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

/** Asks the application's permission handlers. Without a handler, all permissions are granted, as in Electron. */
export class Permissions {
  requestHandler: RequestHandler = null;
  checkHandler: CheckHandler = null;
  /**
   * Shared by requests, devices and passkeys, so the single question "late-answer" serves them
   * all.
   */
  #late = new LateAnswers();

  serve(session: EventEmitter, page: Page): void {
    page.sessions.prepare((protocol) => {
      void protocol.addScript(pageScript('../session/permissions.page.ts', 'guardPermissions'));
    });
    page.questions.answer('permission', (wish: RequestedPermission, frame) =>
      this.request(page, wish, frame),
    );
    page.questions.answer('device', ({ kind }: { kind: DeviceKind }, frame) =>
      this.#late.begin((answer) => devices.choose({ session, page, frame, kind }, answer)),
    );
    page.questions.answer('passkey', ({ rpId }: { rpId: string }, frame) =>
      this.#late.begin((answer) => void choosePasskey({ session, page, frame }, rpId).then(answer)),
    );
    page.questions.answer('late-answer', ({ id }: { id: number }) => this.#late.get(id));
    page.questions.answer('permission-check', (question: CheckedPermission, frame) =>
      this.check(page, question, frame),
    );
  }

  request(
    page: Page,
    { permission, mediaTypes }: RequestedPermission,
    frame: WebFrameMain,
  ): boolean | number {
    const handler = this.requestHandler;
    // Without a handler the page gets its answer at once and has no need to ask again.
    if (!handler) return true;
    const { url, parent } = frame;
    // The page sends `mediaTypes` only for `getUserMedia`, and only then is the origin added. An
    // empty list counts too.
    const details = {
      requestingUrl: url,
      isMainFrame: !parent,
      ...(mediaTypes && { mediaTypes, securityOrigin: frame.origin }),
    };
    return this.#late.begin((answer) =>
      handler(page.contents, permission as Request[1], answer, details),
    );
  }

  check(page: Page, { permission, mediaType }: CheckedPermission, frame: WebFrameMain): boolean {
    if (!this.checkHandler) return true;
    const { url, origin, parent } = frame;
    // Compares with the direct parent. A frame of b.example directly within one of a.example is of
    // another origin, and the handler gets the parent's as `embeddingOrigin`. A main frame has no
    // parent, so this is false for it.
    const isOtherOrigin = parent !== null && parent.origin !== origin;
    // Electron passes null for frames of other sites.
    return this.checkHandler(isOtherOrigin ? null : page.contents, permission as Check[1], origin, {
      requestingUrl: url,
      isMainFrame: !parent,
      ...(isOtherOrigin && { embeddingOrigin: parent.origin }),
      ...(mediaType && { mediaType, securityOrigin: origin }),
    });
  }
}
