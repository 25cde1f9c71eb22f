import type { Protocol } from 'devtools-protocol';
import { markDestroyed, Offered } from '../offered.ts';

interface FrameState {
  id: string;
  url: string;
  origin: string;
  name: string;
  parent: WebFrameMain | null;
  children: Set<WebFrameMain>;
}

type Offers = Pick<
  Electron.WebFrameMain,
  | 'url'
  | 'origin'
  | 'name'
  | 'frameToken'
  | 'parent'
  | 'top'
  | 'frames'
  | 'framesInSubtree'
  | 'isDestroyed'
>;

/** One object for each frame of a page, kept while the frame lives, whatever process shows it. */
export class WebFrameMain extends Offered implements Offers {
  #state: FrameState;

  constructor(state: FrameState) {
    super();
    this.#state = state;
  }

  static stateOf(frame: WebFrameMain): FrameState {
    return frame.#state;
  }

  get url(): string {
    return this.#state.url;
  }
  get origin(): string {
    return this.#state.origin;
  }
  get name(): string {
    return this.#state.name;
  }
  get frameToken(): string {
    return this.#state.id;
  }
  get parent(): Electron.WebFrameMain | null {
    return real(this.#state.parent);
  }
  get top(): Electron.WebFrameMain | null {
    const parent = this.#state.parent;
    return parent ? parent.top : real(this);
  }
  get frames(): Electron.WebFrameMain[] {
    return [...this.#state.children].map((frame) => real(frame));
  }
  get framesInSubtree(): Electron.WebFrameMain[] {
    return [real<WebFrameMain>(this), ...this.frames.flatMap((frame) => frame.framesInSubtree)];
  }
  isDestroyed(): boolean {
    return false;
  }
}

function real<T extends WebFrameMain | null>(frame: T) {
  return frame as unknown as T extends null ? null : Electron.WebFrameMain;
}

/** Told of each frame by its id, whatever process shows it. */
interface FrameTable {
  entered(id: string): void;
  left(id: string): void;
}

/** The frames of one page. The main frame exists before Chromium has given it an id. */
export class FrameTree {
  readonly main = createFrame('', null);
  #frames = new Map<string, WebFrameMain>();
  #table: FrameTable;

  constructor(table: FrameTable) {
    this.#table = table;
  }

  /** Called once, as soon as the page's target is known. */
  nameMain(id: string): void {
    WebFrameMain.stateOf(this.main).id = id;
    this.#frames.set(id, this.main);
    this.#table.entered(id);
  }

  get(id: string | undefined): WebFrameMain | undefined {
    return id === undefined ? undefined : this.#frames.get(id);
  }

  isMain(id: string): boolean {
    return this.#frames.get(id) === this.main;
  }

  attach(id: string, parentId: string): void {
    if (this.#frames.has(id)) return;
    const parent = this.#frames.get(parentId);
    if (!parent) return;
    const frame = createFrame(id, parent);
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

  #remove(frame: WebFrameMain): void {
    const { id, parent, children } = WebFrameMain.stateOf(frame);
    for (const child of children) this.#remove(child);
    if (parent) WebFrameMain.stateOf(parent).children.delete(frame);
    this.#frames.delete(id);
    this.#table.left(id);
    markDestroyed(frame);
  }
}

function createFrame(id: string, parent: WebFrameMain | null): WebFrameMain {
  return new WebFrameMain({ id, url: '', origin: 'null', name: '', parent, children: new Set() });
}

/** The protocol writes "://" for an opaque origin, Electron "null". */
function toOrigin(securityOrigin: string): string {
  return URL.canParse(securityOrigin) ? new URL(securityOrigin).origin : 'null';
}
