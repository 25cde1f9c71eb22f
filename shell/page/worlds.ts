/*
 * Keeps track of the JavaScript worlds in a page's documents and evaluates scripts in them. The
 * context events of each session fill and empty a map of worlds, and `Worlds` passes the changes
 * on as `created` and `gone`. A script goes to the session responsible for its frame, into a known
 * world or a newly created one. Its result comes back as a copy: primitives directly, objects as
 * text that `codec` decodes, and promises once they have settled.
 */
import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { Commands, Session } from '../engine/devtools.ts';
import { codec, createCodec } from './codec.ts';
import { FrameTree, type WebFrameMain } from './frames.ts';
import { worldName } from './pageScripts.ts';
import type { PageSessions } from './sessions.ts';

type Evaluation = Commands['Runtime.evaluate']['returnType'];

/** A JavaScript world of a document. */
export interface World {
  session: Session;
  frameId: string;
  uniqueId: string;
  /** Empty for the page's own world. */
  name: string;
}

interface Settings {
  /** Number of an isolated world, or 0 for the page's own. */
  world?: number;
  userGesture?: boolean;
  awaitPromise?: boolean;
}

/** Runs in the page, and returns a value as text of the codec. */
const COPY = `function () {
${createCodec}
return createCodec((bytes) => bytes.toBase64(), () => undefined).encode(this);
}
//# sourceURL=shell-internal:copy
`;

const SCRIPT_FAILED =
  'Script failed to execute, this normally means an error was thrown. Check the renderer console for the error.';

/** The JavaScript worlds of all documents that a page shows. */
export class Worlds extends EventEmitter<{ created: [World]; gone: [World] }> {
  #sessions: PageSessions;
  /**
   * Kept by session, since contexts in different processes can have the same number.
   */
  #worlds = new WeakMap<Session, Map<number, World>>();

  constructor(sessions: PageSessions) {
    super();
    this.#sessions = sessions;
    sessions.prepare((session) => this.#listen(session));
  }

  find(frame: WebFrameMain, name = ''): World | undefined {
    const [frameId] = FrameTree.upFrom(frame);
    const worlds = this.#worlds.get(this.#sessions.of(FrameTree.upFrom(frame)) as Session);
    // One session can hold the worlds of several frames, so the frame must match too. A map keeps
    // the order of insertion, so of two worlds with the same frame and name, the newer one is
    // found.
    return [...(worlds?.values() ?? [])].findLast(
      (world) => world.frameId === frameId && world.name === name,
    );
  }

  at(session: Session, id: number): World | undefined {
    return this.#worlds.get(session)?.get(id);
  }

  /** Runs scripts in order, and returns a copy of the last one's result. */
  async run(frame: WebFrameMain, scripts: string[], settings: Settings = {}): Promise<unknown> {
    let result: unknown;
    // Each result is awaited and copied before the next script is sent, so a script that fails
    // stops those after it. Without scripts, the result is `undefined`.
    for (const script of scripts) {
      const { session, evaluation } = await this.evaluate(frame, script, settings);
      result = await copyResult(session, evaluation);
    }
    return result;
  }

  async evaluate(
    frame: WebFrameMain,
    expression: string,
    { world = 0, userGesture = false, awaitPromise = true }: Settings,
  ): Promise<{ session: Session; evaluation: Evaluation }> {
    const session = this.#sessions.of(FrameTree.upFrom(frame));
    if (!session) throw new Error('The frame is gone');
    // Sent synchronously if possible, to keep its order with messages.
    const place = this.#placeOf(frame, world) ?? (await this.#open(session, frame, world));
    const settings = { expression, userGesture, awaitPromise, ...place };
    return { session, evaluation: await session.send('Runtime.evaluate', settings) };
  }

  /**
   * Gives the part of the `Runtime.evaluate` settings that selects the world. `{}` leaves the
   * choice to the default, while `undefined` means that the world isn't known and `#open` must be
   * tried.
   */
  #placeOf(frame: WebFrameMain, world: number): { uniqueContextId?: string } | undefined {
    // By default, code runs in the main frame's current document.
    if (world === 0 && !frame.parent) return {};
    const known = this.find(frame, worldName(world));
    return known && { uniqueContextId: known.uniqueId };
  }

  async #open(session: Session, frame: WebFrameMain, world: number) {
    // Only isolated worlds can be created on request. The main frame doesn't get here with world
    // 0, as `#placeOf` has already returned `{}` for it.
    if (world === 0) throw new Error('The frame shows no document yet');
    const { executionContextId } = await session.send('Page.createIsolatedWorld', {
      frameId: frame.frameToken,
      worldName: worldName(world),
    });
    return { contextId: executionContextId };
  }

  #listen(session: Session): void {
    const worlds = new Map<number, World>();
    this.#worlds.set(session, worlds);
    // Deletes the world before telling listeners, so that they no longer find it. An id that is
    // already gone emits nothing, so several of the events below may follow one another.
    const drop = (id: number) => {
      const world = worlds.get(id);
      worlds.delete(id);
      if (world) this.emit('gone', world);
    };
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const { id, uniqueId, auxData } = context;
      // The page's own world gets the empty name that `worldName(0)` returns, whatever the context
      // is called, so that `find` matches it by default.
      const name = auxData?.isDefault ? '' : context.name;
      const world = { session, frameId: auxData?.frameId, uniqueId, name };
      worlds.set(id, world);
      this.emit('created', world);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      drop(executionContextId);
    });
    const dropAll = () => [...worlds.keys()].forEach(drop);
    session.on('Runtime.executionContextsCleared', dropAll);
    session.on('Inspector.targetCrashed', dropAll);
    session.onEnd(dropAll);
  }
}

/** Copies the result of `Runtime.evaluate` as Electron does. */
async function copyResult(session: Session, evaluation: Evaluation): Promise<unknown> {
  const { result, exceptionDetails } = evaluation;
  if (exceptionDetails) throw await toError(session, exceptionDetails);
  const { objectId, unserializableValue, value } = result;
  if (!objectId) {
    // `undefined` has neither kind of value, and so is returned correctly here.
    if (unserializableValue === undefined) return value;
    // A bigint arrives as `12n`, which `BigInt` accepts only without the suffix. `Number` reads
    // the others, such as `-0` and `NaN`.
    return result.type === 'bigint'
      ? BigInt(unserializableValue.slice(0, -1))
      : Number(unserializableValue);
  }
  // With `awaitPromise: false`, the evaluation returns the promise itself. What it settles to
  // takes the same path again, so a rejection ends in `toError`.
  if (result.subtype === 'promise') {
    const awaited = { promiseObjectId: objectId };
    return copyResult(session, await session.send('Runtime.awaitPromise', awaited));
  }
  const copy = await session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: COPY,
    returnByValue: true,
  });
  // Comes before the check for an exception, so that the page can free the object even if copying
  // it has failed.
  session.post('Runtime.releaseObject', { objectId });
  if (copy.exceptionDetails) throw new Error('An object could not be cloned.');
  return codec.decode(copy.result.value);
}

async function toError(
  session: Session,
  { text, exception }: Protocol.Runtime.ExceptionDetails,
): Promise<unknown> {
  // A thrown string has a value but no description.
  const description = exception?.description ?? String(exception?.value ?? text);
  // A rejected promise passes its reason to the application, an exception stays in the page.
  if (!text.includes('promise')) return new Error(SCRIPT_FAILED, { cause: description });
  if (!exception) return new Error(description);
  // The reason is copied like any result, so `Promise.reject(5)` fails with the number 5. If it
  // can't be copied, an error with its description stands in.
  return copyResult(session, { result: exception }).catch(() => new Error(description));
}
