import { atMostPerSecond } from '../../util/rateLimits.ts';
import {
  type InterceptorSecrets,
  MAX_DIALOG_TEXT_LENGTH,
  MAX_REPORTED_DIALOGS_PER_SECOND,
  type MainWorldDialogConfig,
  type MainWorldDialogReport,
  SET_PROMPT_FALLBACK_SYMBOL_KEY,
} from './mainWorldDialogs.ts';

type Report = (text: string) => void;
type Reports = ReturnType<typeof createReports>;
/**
 * The function that commands an intercepted window. It gives the window's reports, or false for a wrong token.
 * Without a configuration it changes nothing.
 */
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
 * Answers `alert`, `confirm` and `prompt` of the page at once, in all of its windows that can be reached from
 * here, and reports them. Without a configuration the page gets its own functions back.
 */
export function run(secrets: InterceptorSecrets, config: MainWorldDialogConfig | null): void {
  const ownBinding = takeBinding(secrets.bindingName);
  const control = Symbol.for(secrets.controlKey);
  // Frames that are added later have no binding, and a frame's binding ends with it: they report through the
  // window around them.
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
      // A window of another site has its own interceptor, or its dialogs reach the main process as protocol
      // events.
    }
    // The page may have overwritten `length`.
    for (let index = 0; index < page.length && page[index]; index++) {
      visit(page[index] as PageWindow, depth + 1);
    }
  };
  visit(window as PageWindow, 0);
}

/** The reports of an intercepted window. Undefined for any other, and for one of another site. */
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

/** Removes the binding from the globals, so that the page's scripts never see it. */
function takeBinding(name: string): Report | undefined {
  const globals = globalThis as unknown as Record<string, Report | undefined>;
  const binding = globals[name];
  delete globals[name];
  return binding;
}

/** Sends reports to the main process. Without a binding, up to `MAX_WAITING_REPORTS` wait for one. */
function createReports(token: string, binding: Report | undefined) {
  const { stringify } = JSON;
  const slice: (text: string, start: number, end: number) => string = Function.prototype.call.bind(
    String.prototype.slice,
  );
  const cut = (_key: string, value: unknown) =>
    typeof value === 'string' ? slice(value, 0, MAX_DIALOG_TEXT_LENGTH) : value;
  const mayReport = atMostPerSecond(MAX_REPORTED_DIALOGS_PER_SECOND);
  let send = binding;
  let waiting: string[] = [];
  /** Keeps errors of the reports from the page. */
  const quietly = (action: () => void) => {
    try {
      action();
    } catch {}
  };
  return {
    add: (report: Omit<MainWorldDialogReport, 'token'>) =>
      quietly(() => {
        if (!mayReport()) return;
        const text = stringify({ token, ...report }, cut);
        if (send) send(text);
        else if (waiting.length < MAX_WAITING_REPORTS) waiting.push(text);
      }),
    /** Uses the new binding of a page that has moved to another renderer process. */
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

  /**
   * Calls the page's own function. Its scripts may have kept an interceptor after the page got its functions back.
   */
  const callOriginal = (name: DialogName, args: unknown[]) =>
    apply(originals[name].value as (...args: unknown[]) => unknown, page, args);
  const report = (dialog: Omit<MainWorldDialogReport, 'token' | 'url'>) =>
    reports.add({ ...dialog, url: addressOf(page) });

  const currentEvent = getOwnPropertyDescriptor(page, 'event')?.get;
  /** Dialogs during `beforeunload` are dismissed, as in any browser. */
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
      // The page has made the property unchangeable.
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

/** The window's address. Empty if it shows another site by now, and a script has kept its old functions. */
function addressOf(page: Window): string {
  try {
    return page.location.href;
  } catch {
    return '';
  }
}
