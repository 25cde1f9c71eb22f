/*
 * Decides for each protocol event whether the application's debugger may see it, and cuts the
 * shell's functions out of stack traces. The rules also record state, namely which execution
 * contexts, pause and dialog are the shell's, and later events are judged by it. Events must
 * therefore pass through in the order in which they occur.
 */
import type { Protocol } from 'devtools-protocol';
import type { Events } from '../engine/devtools.ts';
import { STOP } from '../messaging/preloadSource.ts';
import { isShellWorld, SECRET } from '../page/pageScripts.ts';

type ParamsOf<E extends keyof Events> = Events[E][0];

/** Events whose stack trace may contain the shell's functions. */
interface Traced {
  stackTrace?: Protocol.Runtime.StackTrace;
  initiator?: Protocol.Network.Initiator;
}

const isOwnSource = (url: string) => url.startsWith('shell-internal:');

/** Hides the shell's own scripts and questions from the application's debugger. */
export class DebuggerFilter {
  #ownWorlds = new Set<number>();
  #isOwnPause = false;
  /** Whether a dialog is open by which the shell's scripts ask the shell. The application can't answer it. */
  isShellAsking = false;

  #rules: { [E in keyof Events]?: (params: ParamsOf<E>) => boolean } = {
    'Runtime.executionContextCreated': ({ context: { id, name } }) => {
      // An id that now belongs to a foreign context is dropped from the set, or that context's
      // events would stay hidden.
      if (isShellWorld(name)) this.#ownWorlds.add(id);
      else this.#ownWorlds.delete(id);
      return !isShellWorld(name);
    },
    'Runtime.executionContextDestroyed': ({ executionContextId }) =>
      !this.#ownWorlds.delete(executionContextId),
    'Runtime.consoleAPICalled': ({ executionContextId }) =>
      !this.#ownWorlds.has(executionContextId),
    'Runtime.exceptionThrown': ({ exceptionDetails: { executionContextId = 0 } }) =>
      !this.#ownWorlds.has(executionContextId),
    'Debugger.scriptParsed': (script) => this.#isForeign(script),
    'Debugger.scriptFailedToParse': (script) => this.#isForeign(script),
    'Debugger.paused': ({ callFrames: [top] }) => {
      // The event for resuming doesn't tell where the script stood, so this is kept until the next
      // pause.
      this.#isOwnPause = top?.functionName === STOP;
      return !this.#isOwnPause;
    },
    'Debugger.resumed': () => !this.#isOwnPause,
    'Page.javascriptDialogOpening': ({ message }) => {
      this.isShellAsking = message.startsWith(SECRET);
      return !this.isShellAsking;
    },
    'Page.javascriptDialogClosed': () => {
      // The closing event is judged by the opening one, so the flag is read before it is reset.
      const wasAsking = this.isShellAsking;
      this.isShellAsking = false;
      return !wasAsking;
    },
  };

  shows(method: string, params: object): boolean {
    const { stackTrace, initiator } = params as Traced;
    for (const trace of [stackTrace, initiator?.stack]) {
      // Changes the event's own object, so whoever passes it on sends the shortened trace.
      if (trace) trace.callFrames = trace.callFrames.filter(({ url }) => !isOwnSource(url));
    }
    const rule = this.#rules[method as keyof Events] as ((params: unknown) => boolean) | undefined;
    // Events without a rule are shown.
    return rule?.(params) ?? true;
  }

  #isForeign(script: { url: string; executionContextId: number }): boolean {
    return !isOwnSource(script.url) && !this.#ownWorlds.has(script.executionContextId);
  }
}
