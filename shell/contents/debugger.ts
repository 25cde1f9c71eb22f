/*
 * Gives the application a protocol session beside those that the shell uses for the same page.
 * `sendCommand` refuses, reroutes or delays some commands, and `#follow` then notes those that
 * affect the shell, such as removed overrides or intercepted file choosers. Events come back
 * through `#forward`, which calls itself for child sessions and lets a filter decide what the
 * application hears. `detach` resets the state of the connection, so that `attach` can start anew.
 */
import type { Protocol } from 'devtools-protocol';
import { ElectronObject } from '../electronObject.ts';
import { type Commands, CRASHED, type Session } from '../engine/devtools.ts';
import type { Page } from '../page/page.ts';
import { DebuggerFilter } from './debuggerFilter.ts';
import type { PageInput } from './input.ts';

type Supported = Pick<Electron.Debugger, 'attach' | 'detach' | 'isAttached' | 'sendCommand'>;

/** Commands that can remove an override. Chromium then removes it for all clients, also for the shell. */
const REMOVES_OVERRIDE: Record<
  string,
  (params: { enabled?: boolean; media?: string; features?: unknown[] }) => boolean
> = {
  'Emulation.clearDeviceMetricsOverride': () => true,
  'Emulation.setFocusEmulationEnabled': ({ enabled }) => !enabled,
  'Emulation.setEmulatedMedia': ({ media, features = [] }) => !media && features.length === 0,
};

/** The application's debugger: a protocol session of its own, with child sessions. */
export class Debugger extends ElectronObject implements Supported {
  #page: Page;
  #input: PageInput;
  /**
   * Set as soon as `attach` is called, so `isAttached` is true at once and commands wait for the
   * session to open.
   */
  #session: Promise<Session> | undefined;
  #children = new Map<string, { session: Session; frameId: string }>();
  /** Ids of the sessions in whose processes the application answers file choosers. Empty for the main session. */
  #choosesFiles = new Set<string>();
  #overridesMetrics = false;
  #filter = new DebuggerFilter();

  constructor(page: Page, input: PageInput) {
    super();
    this.#page = page;
    this.#input = input;
    page.on('closed', () => this.detach());
  }

  attach(version = '1.3'): void {
    if (this.#session) throw new Error('Debugger is already attached to the target');
    if (!/^1\.[0-3]$/.test(version)) throw new Error('Requested protocol version is not supported');
    const opening = this.#page.openSession();
    this.#session = opening;
    // The application may detach, and even attach again, while the session opens. The comparison
    // then fails and the outdated session forwards nothing.
    opening.then(
      (session) => this.#session === opening && this.#forward(session),
      // The page closed before its debugger session opened.
      () => {},
    );
  }
  isAttached(): boolean {
    return this.#session !== undefined;
  }
  /** Also called by the shell, when the developer tools open or the page closes. */
  detach(): void {
    // Without this, closing a page that has no debugger attached would still emit `detach`.
    if (!this.#session) return;
    // Also covers a session that is still opening: it is closed once it is there. The shell's
    // overrides are restored after that.
    this.#session.then(
      (session) => {
        this.#page.closeSession(session);
        this.#page.restoreOverrides();
      },
      () => {},
    );
    this.#session = undefined;
    // Commands still pending in child sessions reject with this text.
    for (const { session } of this.#children.values()) session.close('The session was closed');
    this.#children.clear();
    this.#choosesFiles.clear();
    this.#overridesMetrics = false;
    this.#filter = new DebuggerFilter();
    this.#page.sessions.debugged.clear();
    this.emit('detach', {}, 'target closed');
  }

  async sendCommand(method: string, params: object = {}, sessionId = ''): Promise<unknown> {
    // Only commands for the main session are offered to the input. If `offer` returns false, the
    // command isn't sent and counts as answered.
    if (this.#session && !sessionId && !this.#input.offer(method, params)) return {};
    // Without this, the application could answer a question of the shell that it has never been
    // told of.
    if (method === 'Page.handleJavaScriptDialog' && this.#filter.isShellAsking) {
      throw new Error('No dialog is showing');
    }
    const session = await this.#session;
    // An unknown or ended child session fails in the same way as a debugger that isn't attached.
    const target = sessionId ? this.#children.get(sessionId)?.session : session;
    if (!target) throw new Error('No target available');
    const command = method as keyof Commands;
    // A screenshot of another client would ignore the page's zoom.
    const isZoomed = this.#page.surface.zoom !== 1 && !this.#overridesMetrics;
    // The shell's own session takes this picture, unless the application has set metrics of its
    // own.
    if (command === 'Page.captureScreenshot' && !sessionId && isZoomed) {
      return this.#page.send(command, params as never);
    }
    if (command === 'Target.setAutoAttach') await this.#page.navigations.untilArrived();
    const send = () => target.send(command, params as never);
    const { url } = params as { url?: string };
    const leads = command === 'Page.navigate' && url !== undefined;
    const answer = leads ? this.#page.navigations.loadForApplication(url, send) : send();
    // After a crash, the error is held back until the page is revived, so the application's next
    // command meets a working page.
    const result = await answer.catch(async (error) => {
      if (error.message.endsWith(CRASHED)) await this.#page.untilRevived();
      throw error;
    });
    // Events that came before the answer are emitted first, even if they were delayed.
    await new Promise<void>((resolve) => this.#page.sessions.order.run(resolve));
    // Reached only if the command has succeeded, so a failed one changes none of these notes.
    this.#follow(command, params, sessionId);
    return result;
  }

  /**
   * Whether the application answers the file choosers of a process, given the frame that the process was created for.
   */
  choosesFilesOf(frameId: string | undefined): boolean {
    if (!frameId) return this.#choosesFiles.has('');
    // A frame without a child session here gives false, so its file choosers stay with the shell.
    const child = [...this.#children].find(([, one]) => one.frameId === frameId);
    return child !== undefined && this.#choosesFiles.has(child[0]);
  }

  #follow(command: keyof Commands, params: { enabled?: boolean }, sessionId: string): void {
    // `Network.enable` becomes `Network` and `enable`, and the domain is noted as one that the
    // application uses.
    const [domain = '', action] = command.split('.');
    if (action === 'enable') this.#page.sessions.debugged.add(domain);
    if (action === 'disable') this.#page.sessions.debugged.delete(domain);
    if (command === 'Emulation.setDeviceMetricsOverride') this.#overridesMetrics = true;
    if (command === 'Emulation.clearDeviceMetricsOverride') this.#overridesMetrics = false;
    if (command === 'Page.setInterceptFileChooserDialog') {
      if (params.enabled) this.#choosesFiles.add(sessionId);
      else this.#choosesFiles.delete(sessionId);
    }
    // Runs after the command has been answered, as an override restored earlier would be removed
    // again. Focus emulation with `enabled: false` counts as a removal, with `true` it doesn't.
    if (REMOVES_OVERRIDE[command]?.(params)) this.#page.restoreOverrides();
  }

  #forward(session: Session, id = '', filter = this.#filter): void {
    // All sessions of the debugger deliver through one queue, on which `sendCommand` waits as
    // well.
    session.deliver = this.#page.sessions.order.run;
    session.onEvery((method, params) => {
      if (method === 'Target.attachedToTarget') {
        const { sessionId, targetInfo } = params as Protocol.Target.AttachedToTargetEvent;
        const child = session.child(sessionId);
        // Noted before the event is emitted below, so a listener can use the new session id at
        // once. The child gets its own filter, and its events carry its id.
        this.#children.set(sessionId, { session: child, frameId: targetInfo.targetId });
        this.#forward(child, sessionId, new DebuggerFilter());
      } else if (method === 'Target.detachedFromTarget') {
        const { sessionId } = params as Protocol.Target.DetachedFromTargetEvent;
        // Commands that wait for a target that has gone would otherwise stay pending.
        this.#children.get(sessionId)?.session.close('The target is gone');
        this.#children.delete(sessionId);
        this.#choosesFiles.delete(sessionId);
      }
      if (filter.shows(method, params)) this.emit('message', {}, method, params, id);
    });
  }
}
