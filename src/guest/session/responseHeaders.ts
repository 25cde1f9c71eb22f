/** A session has one hook for the headers of its responses: all who need them join here. */
import type { OnHeadersReceivedListenerDetails, Session } from 'electron';
import { unexpected } from '../../util/unexpected.ts';

export type ResponseHeaders = Record<string, string[]>;

export interface ResponseHeaderStep {
  /** Must answer at once. Nothing leaves the headers as they are. */
  rewrite?(
    details: OnHeadersReceivedListenerDetails,
    headers: ResponseHeaders,
  ): ResponseHeaders | undefined;
  /** Whether nothing may come of the response: neither its body nor a redirect. */
  stops?(details: OnHeadersReceivedListenerDetails): boolean;
  /** Called when the response is already on its way to the page. */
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
