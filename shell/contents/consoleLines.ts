/*
 * Turns console calls and uncaught errors of a page into `console-message` events. For each
 * protocol session, two listeners build a level and a text, and the shared `tell` adds place and
 * frame and emits them, but drops lines from the shell's own world.
 */
import type { Protocol } from 'devtools-protocol';
import type { ElectronObject } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { SHELL_WORLD } from '../page/pageScripts.ts';

type Called = Protocol.Runtime.ConsoleAPICalledEvent;
type Level = Electron.WebContentsConsoleMessageEventParams['level'];

/**
 * Types without an entry, such as `log`, become `info` in the listener below.
 */
const LEVELS: Partial<Record<Called['type'], Level>> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

/** Emits `console-message` for what a page writes to its console, and for its uncaught errors. */
export function followConsole(contents: ElectronObject, page: Page): void {
  page.sessions.prepare((session) => {
    const tell = (
      worldId: number,
      line: Pick<Electron.WebContentsConsoleMessageEventParams, 'level' | 'message'>,
      place: { url?: string; lineNumber?: number } = {},
    ) => {
      const world = page.worlds.at(session, worldId);
      if (world?.name === SHELL_WORLD) return;
      // The protocol counts lines from 0 and this event from 1. Without a known place, the line is
      // 1.
      contents.emit('console-message', {
        ...line,
        lineNumber: (place.lineNumber ?? 0) + 1,
        sourceId: place.url ?? '',
        frame: page.frames.get(world?.frameId) ?? page.frames.main,
      });
    };
    session.on('Runtime.consoleAPICalled', ({ type, args, executionContextId, stackTrace }) => {
      const message = args.map(textOf).join(' ');
      const line = { level: LEVELS[type] ?? 'info', message } as const;
      tell(executionContextId, line, stackTrace?.callFrames[0]);
    });
    session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const { exception, text, executionContextId = 0 } = exceptionDetails;
      // An error's description goes on with its stack, so only its first line is kept: `Uncaught`
      // and `Error: no` give `Uncaught Error: no`.
      const [first = ''] = (exception ? textOf(exception) : '').split('\n');
      tell(executionContextId, { level: 'error', message: `${text} ${first}` }, exceptionDetails);
    });
  });
}

/** Converts a console argument to text, as the page would. */
function textOf({ type, subtype, value, description, preview }: Protocol.Runtime.RemoteObject) {
  if (subtype === 'array') return preview?.properties.map((item) => item.value).join(',') ?? '';
  // A plain object has no subtype and becomes `[object Object]`. Null has one, so it falls through
  // to `String(value)`.
  if (type === 'object' && subtype === undefined) return `[object ${description}]`;
  return description ?? String(value);
}
