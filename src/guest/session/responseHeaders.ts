/** Electron keeps one `onHeadersReceived` listener per session: all modules that need response headers share this. */
import type { OnHeadersReceivedListenerDetails, Session } from 'electron';
import { unexpected } from '../../util/unexpected.ts';

type ResponseHeaders = Record<string, string[]>;

interface ResponseHeaderStep {
  /** Returns new headers, synchronously, or undefined to leave them as they are. */
  rewrite?(
    details: OnHeadersReceivedListenerDetails,
    headers: ResponseHeaders,
  ): ResponseHeaders | undefined;
  /** Whether to cancel the request, so that neither the response's body nor its redirect is followed. */
  stops?(details: OnHeadersReceivedListenerDetails): boolean;
  /** Called after the response has been let through. */
  notice?(details: OnHeadersReceivedListenerDetails): void;
}

const stepsOf = new WeakMap<Session, ResponseHeaderStep[]>();

export function addGuestResponseHeaderStep(session: Session, step: ResponseHeaderStep): void {
  const known = stepsOf.get(session);
  if (known) return void known.push(step);
  const steps = [step];
  stepsOf.set(session, steps);
  session.webRequest.onHeadersReceived((details, answer) => {
    const received = details.responseHeaders ?? {};
    let headers = received;
    const attempt = (work: () => void) => {
      try {
        work();
      } catch (error) {
        unexpected(error);
      }
    };
    if (steps.some(({ stops }) => stops?.(details))) return answer({ cancel: true });
    for (const { rewrite } of steps) {
      attempt(() => {
        headers = rewrite?.(details, headers) ?? headers;
      });
    }
    answer(headers === received ? {} : { responseHeaders: headers });
    for (const { notice } of steps) attempt(() => notice?.(details));
  });
}
