import { atMostPerSecond } from '../../util/perSecond.ts';
import {
  type InterceptorSecrets,
  MAX_DIALOG_TEXT_LENGTH,
  MAX_TOLD_DIALOGS_PER_SECOND,
  type MainWorldDialogConfig,
  type MainWorldDialogReport,
  SET_PROMPT_FALLBACK_SYMBOL_KEY,
} from './mainWorldDialogs.ts';

type Report = (text: string) => void;
type Reports = ReturnType<typeof createReports>;
/** Tells where the window's reports go, unless the token is wrong. Undefined changes nothing. */
type Control = (
  token: string,
  config?: MainWorldDialogConfig | null,
  binding?: Report,
) => Reports | false;
type DialogName = (typeof DIALOGS)[number];
type PageWindow = typeof window & Record<symbol, unknown>;

const DIALOGS = ['alert', 'confirm', 'prompt'] as const;
const MAX_DEPTH = 8;
const MAX_WAITING_REPORTS = 64;

/**
 * Answers the dialogs of the page at once, in all of its windows that can be reached from here, and
 * reports them. Without a configuration the page gets its own functions back.
 */
export function run(secrets: InterceptorSecrets, config: MainWorldDialogConfig | null): void {
  const ownBinding = takeBinding(secrets.bindingName);
  const control = Symbol.for(secrets.controlKey);
  // Frames that come later have no binding, and that of any frame ends with it: they report by the page
  // around them.
  const outer = parent === window ? undefined : reportsOf(parent, secrets);
  const binding = outer ? undefined : ownBinding;
  const reports = outer ?? reportsOf(window, secrets) ?? createReports(secrets.authToken, binding);
  const visited = new Set<Window>();

  const visit = (page: PageWindow, depth: number) => {
    if (depth > MAX_DEPTH || visited.has(page)) return;
    visited.add(page);
    try {
      const command = page[control] as Control | undefined;
      const isDone = command?.(secrets.controlToken, config, binding);
      if (!isDone && config) intercept(page, secrets, config, reports);
    } catch {
      // The window belongs to another site: its dialogs reach the main process by themselves.
    }
    // A page may have given the length another value.
    for (let index = 0; index < page.length && page[index]; index++) {
      visit(page[index] as PageWindow, depth + 1);
    }
  };
  visit(window as PageWindow, 0);
}

/** Nothing for a window that isn't intercepted, or belongs to another site. */
function reportsOf(
  page: Window,
  { controlKey, controlToken }: InterceptorSecrets,
): Reports | undefined {
  try {
    const command = (page as PageWindow)[Symbol.for(controlKey)] as Control | undefined;
    return command?.(controlToken) || undefined;
  } catch {
    return undefined;
  }
}

/** The page's own scripts never get to see it. */
function takeBinding(name: string): Report | undefined {
  const globals = globalThis as unknown as Record<string, Report | undefined>;
  const binding = globals[name];
  delete globals[name];
  return binding;
}

/** Brings reports to the main process. Until there is a way there, some of them wait. */
function createReports(token: string, binding: Report | undefined) {
  const { stringify } = JSON;
  const slice: (text: string, start: number, end: number) => string = Function.prototype.call.bind(
    String.prototype.slice,
  );
  const cut = (_key: string, value: unknown) =>
    typeof value === 'string' ? slice(value, 0, MAX_DIALOG_TEXT_LENGTH) : value;
  const mayTell = atMostPerSecond(MAX_TOLD_DIALOGS_PER_SECOND);
  let send = binding;
  let waiting: string[] = [];
  /** The page must not notice if it fails. */
  const quietly = (action: () => void) => {
    try {
      action();
    } catch {}
  };
  return {
    add: (report: Omit<MainWorldDialogReport, 'token'>) =>
      quietly(() => {
        if (!mayTell()) return;
        const text = stringify({ token, ...report }, cut);
        if (send) send(text);
        else if (waiting.length < MAX_WAITING_REPORTS) waiting.push(text);
      }),
    /** The page has moved to another process, whose binding is a new one. */
    sendBy(renewed: Report): void {
      send = renewed;
      const texts = waiting;
      waiting = [];
      for (const text of texts) quietly(() => renewed(text));
    },
  };
}

function intercept(
  page: PageWindow,
  { controlKey, controlToken }: InterceptorSecrets,
  firstConfig: MainWorldDialogConfig,
  reports: Reports,
): void {
  const { defineProperty, getOwnPropertyDescriptor } = page.Object;
  const control = Symbol.for(controlKey);
  const text = String;
  const { apply, deleteProperty } = Reflect;
  const plain = { writable: true, enumerable: true, configurable: true };
  const originals = Object.fromEntries(
    DIALOGS.map((name) => [
      name,
      { value: page[name], descriptor: getOwnPropertyDescriptor(page, name) },
    ]),
  ) as Record<DialogName, { value: unknown; descriptor: PropertyDescriptor | undefined }>;
  let config: MainWorldDialogConfig | null = firstConfig;

  /** For whoever has kept one of ours after the page got its own back. */
  const callOriginal = (name: DialogName, args: unknown[]) =>
    apply(originals[name].value as (...args: unknown[]) => unknown, page, args);
  const report = (dialog: Omit<MainWorldDialogReport, 'token' | 'url'>) =>
    reports.add({ ...dialog, url: addressOf(page) });

  const currentEvent = getOwnPropertyDescriptor(page, 'event')?.get;
  /** Whoever leaves a page agrees to nothing more, as in any browser. */
  const isLeaving = () =>
    currentEvent !== undefined &&
    (apply(currentEvent, page, []) as Event | undefined)?.type === 'beforeunload';

  const wrappers: Record<DialogName, (...args: unknown[]) => unknown> = {
    alert(...args) {
      if (!config) return callOriginal('alert', args);
      const message = args.length > 0 ? text(args[0]) : '';
      report({ type: 'alert', message, defaultPrompt: '', accepted: true });
    },
    confirm(message = '') {
      if (!config) return callOriginal('confirm', [message]);
      const accepted = config.action === 'accept' && !isLeaving();
      report({ type: 'confirm', message: text(message), defaultPrompt: '', accepted });
      return accepted;
    },
    prompt(message = '', value = '') {
      if (!config) return callOriginal('prompt', [message, value]);
      const accepted = config.action === 'accept' && !isLeaving();
      const defaultPrompt = text(value);
      const userInput = accepted ? (config.promptText ?? defaultPrompt) : undefined;
      report({ type: 'prompt', message: text(message), defaultPrompt, accepted, userInput });
      return userInput ?? null;
    },
  };
  const setFallback = (value: unknown) => {
    if (typeof value === 'function') {
      originals.prompt = { value, descriptor: { value, ...plain } };
    }
  };
  defineProperty(wrappers.prompt, Symbol.for(SET_PROMPT_FALLBACK_SYMBOL_KEY), {
    value: setFallback,
  });

  const restore = (name: DialogName) => {
    const { descriptor } = originals[name];
    try {
      if (descriptor) defineProperty(page, name, descriptor);
      else deleteProperty(page, name);
    } catch {
      // The page has frozen it.
    }
  };
  const command: Control = (token, newConfig, binding) => {
    if (token !== controlToken) return false;
    if (newConfig === undefined) return reports;
    if (binding) reports.sendBy(binding);
    const wasActive = config !== null;
    config = newConfig;
    if (!config && wasActive) {
      DIALOGS.forEach(restore);
      delete page[control];
    }
    return reports;
  };
  defineProperty(page, control, { value: command, configurable: true });
  for (const name of DIALOGS) defineProperty(page, name, { value: wrappers[name], ...plain });
}

/** Empty if the frame shows another site by now, and somebody has kept its old functions. */
function addressOf(page: Window): string {
  try {
    return page.location.href;
  } catch {
    return '';
  }
}
