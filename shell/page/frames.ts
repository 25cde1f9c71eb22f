import type { Protocol } from 'devtools-protocol';
import { ElectronObject, markDestroyed } from '../electronObject.ts';
import type { Session } from '../engine/devtools.ts';
import { addressInApplication } from '../engine/schemeAddresses.ts';
import type { MessagePortMain } from '../messaging/ports.ts';
import type { PageSessions } from './sessions.ts';

/** What `WebFrameMain` needs of its page. */
interface FrameActions {
  run(frame: WebFrameMain, code: string, userGesture: boolean): Promise<unknown>;
  send(frame: WebFrameMain, channel: string, args: unknown[], ports?: MessagePortMain[]): void;
  isVisible(): boolean;
}

interface FrameState {
  tree: FrameTree;
  id: string;
  url: string;
  origin: string;
  name: string;
  parent: WebFrameMain | null;
  children: Set<WebFrameMain>;
  /** Whether the frame's renderer process has crashed, and no other shows the frame yet. */
  isLost: boolean;
}

type Supported = Pick<
  Electron.WebFrameMain,
  | 'url'
  | 'origin'
  | 'name'
  | 'frameToken'
  | 'parent'
  | 'top'
  | 'frames'
  | 'framesInSubtree'
  | 'processId'
  | 'detached'
  | 'visibilityState'
  | 'isDestroyed'
  | 'executeJavaScript'
  | 'send'
  | 'postMessage'
>;

/** A frame of a page. It stays the same object while the frame exists, whatever process shows it. */
export class WebFrameMain extends ElectronObject implements Supported {
  #state: FrameState;

  constructor(state: FrameState) {
    super();
    this.#state = state;
  }

  static stateOf(frame: WebFrameMain): FrameState {
    return frame.#state;
  }

  get url(): string {
    return this.#live.url;
  }
  get origin(): string {
    return this.#live.origin;
  }
  get name(): string {
    return this.#live.name;
  }
  get frameToken(): string {
    return this.#state.id;
  }
  get parent(): Electron.WebFrameMain | null {
    return asElectron(this.#live.parent);
  }
  get top(): Electron.WebFrameMain | null {
    const { parent } = this.#live;
    return parent ? parent.top : asElectron(this);
  }
  get frames(): Electron.WebFrameMain[] {
    return [...this.#live.children].map((frame) => asElectron(frame));
  }
  get framesInSubtree(): Electron.WebFrameMain[] {
    const below = this.frames.flatMap((frame) =>
      frame.isDestroyed() ? [frame] : frame.framesInSubtree,
    );
    return [asElectron<WebFrameMain>(this), ...below];
  }
  get processId(): number {
    return this.#live.tree.processOf(this);
  }
  get visibilityState(): string {
    return this.#actions.isVisible() ? 'visible' : 'hidden';
  }
  get detached(): boolean {
    return !FrameTree.has(this);
  }
  isDestroyed(): boolean {
    return this.#state.isLost;
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.#actions.run(this, code, userGesture);
  }
  send(channel: string, ...args: unknown[]): void {
    this.#actions.send(this, channel, args);
  }
  postMessage(channel: string, message: unknown, transfer?: Electron.MessagePortMain[]): void {
    this.#actions.send(this, channel, [message], transfer as unknown as MessagePortMain[]);
  }

  get #live(): FrameState {
    if (!this.#state.isLost) return this.#state;
    throw new Error('Render frame was disposed before WebFrameMain could be accessed');
  }

  get #actions(): FrameActions {
    const { actions } = this.#state.tree;
    if (!actions) throw new Error('The frame has no page yet');
    return actions;
  }
}

function asElectron<T extends WebFrameMain | null>(frame: T) {
  return frame as unknown as T extends null ? null : Electron.WebFrameMain;
}

/** Gets the id of each frame that is added or removed. */
interface FrameTable {
  entered(id: string): void;
  left(id: string): void;
}

/** The frames of a page. The main frame exists before Chromium has given it an id. */
export class FrameTree {
  readonly main = this.#create('', null);
  actions: FrameActions | undefined;
  #frames = new Map<string, WebFrameMain>();
  #sessions: PageSessions;
  #table: FrameTable;

  constructor(sessions: PageSessions, table: FrameTable) {
    this.#sessions = sessions;
    this.#table = table;
    sessions.prepare((session) => {
      if (session.readyFrame) void this.#learn(session);
      session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
        this.attach(frameId, parentFrameId);
      });
      session.on('Target.attachedToTarget', ({ targetInfo: { targetId, url } }) => {
        // The frame's document existed before its session, so there is no event of its navigation.
        if (url && this.get(targetId)?.url === '') this.movedWithin(targetId, url);
      });
      session.on('Page.frameDetached', ({ frameId, reason }) => {
        // After a swap another process shows the frame.
        if (reason !== 'swap') this.detach(frameId);
      });
      session.on('Runtime.executionContextCreated', ({ context: { origin, auxData } }) => {
        // Only this event has the opaque origin of a sandboxed document.
        const frame = auxData?.isDefault ? this.get(auxData.frameId) : undefined;
        if (frame) WebFrameMain.stateOf(frame).origin = toOrigin(origin);
      });
      session.on('Inspector.targetCrashed', () => {
        for (const frame of this.#frames.values()) {
          const isLost = sessions.of(FrameTree.upFrom(frame)) === session;
          if (isLost) WebFrameMain.stateOf(frame).isLost = true;
        }
      });
    });
  }

  /** Sets the id of the main frame, once Chromium has created the page. */
  nameMain(id: string): void {
    WebFrameMain.stateOf(this.main).id = id;
    this.#frames.set(id, this.main);
    this.#table.entered(id);
  }

  /** The ids of a frame and all its ancestors, the frame's own first. */
  static upFrom(frame: WebFrameMain): string[] {
    const ids: string[] = [];
    let at: WebFrameMain | null = frame;
    for (; at && FrameTree.has(at); at = WebFrameMain.stateOf(at).parent) {
      ids.push(WebFrameMain.stateOf(at).id);
    }
    return ids;
  }

  /** Whether the frame is still part of its page. */
  static has(frame: WebFrameMain): boolean {
    const { tree, id } = WebFrameMain.stateOf(frame);
    return tree.get(id) === frame;
  }

  /**
   * A number for the frame's process. The protocol has no process ids, but each process of a page has its own
   * session.
   */
  processOf(frame: WebFrameMain): number {
    const session = this.#sessions.of(FrameTree.upFrom(frame));
    return session ? this.#sessions.all.indexOf(session) + 1 : 0;
  }

  /** The outermost frame that a session's process shows. */
  shownBy(session: Session): WebFrameMain {
    return this.get(this.#sessions.frameOfSession(session)) ?? this.main;
  }

  get(id: string | undefined): WebFrameMain | undefined {
    return id === undefined ? undefined : this.#frames.get(id);
  }

  isMain(id: string): boolean {
    return this.#frames.get(id) === this.main;
  }

  /**
   * Learns the frames of a document that existed before its session, as there are no events for them. Its further
   * events wait for that.
   */
  async #learn(session: Session): Promise<void> {
    const { deliver } = session;
    const waiting: (() => void)[] = [];
    session.deliver = (event) => waiting.push(event);
    // Enabled first, since a frame that comes between the two would be missed.
    session.post('Page.enable');
    const answer = await session.send('Page.getFrameTree').catch(() => undefined);
    session.deliver = deliver;
    deliver(() => this.#add(answer?.frameTree.childFrames));
    for (const event of waiting) deliver(event);
  }

  #add(frames: Protocol.Page.FrameTree[] = []): void {
    for (const { frame, childFrames } of frames) {
      const { url, urlFragment = '' } = frame;
      if (!this.#frames.has(frame.id))
        this.navigated({ ...frame, url: addressInApplication(url + urlFragment) });
      this.#add(childFrames);
    }
  }

  attach(id: string, parentId: string): void {
    if (this.#frames.has(id)) return;
    const parent = this.#frames.get(parentId);
    if (!parent) return;
    const frame = this.#create(id, parent);
    WebFrameMain.stateOf(parent).children.add(frame);
    this.#frames.set(id, frame);
    this.#table.entered(id);
  }

  navigated({ id, parentId, url, securityOrigin, name }: Protocol.Page.Frame): void {
    if (parentId) this.attach(id, parentId);
    const frame = this.#frames.get(id);
    if (!frame) return;
    Object.assign(WebFrameMain.stateOf(frame), {
      url,
      name: name ?? '',
      origin: toOrigin(securityOrigin),
      isLost: false,
    });
    for (const child of WebFrameMain.stateOf(frame).children) this.#remove(child);
  }

  movedWithin(id: string, url: string): void {
    const frame = this.#frames.get(id);
    if (frame) WebFrameMain.stateOf(frame).url = url;
  }

  detach(id: string): void {
    const frame = this.#frames.get(id);
    if (frame) this.#remove(frame);
  }

  clear(): void {
    this.#remove(this.main);
  }

  #create(id: string, parent: WebFrameMain | null): WebFrameMain {
    const children = new Set<WebFrameMain>();
    const blank = { url: '', origin: 'null', name: '', children, isLost: false };
    return new WebFrameMain({ ...blank, tree: this, id, parent });
  }

  #remove(frame: WebFrameMain): void {
    const { id, parent, children } = WebFrameMain.stateOf(frame);
    for (const child of children) this.#remove(child);
    if (parent) WebFrameMain.stateOf(parent).children.delete(frame);
    this.#frames.delete(id);
    this.#table.left(id);
    markDestroyed(frame);
  }
}

/** The protocol writes "://" for an opaque origin, Electron "null". */
function toOrigin(securityOrigin: string): string {
  return URL.canParse(securityOrigin)
    ? addressInApplication(new URL(securityOrigin).origin)
    : 'null';
}
