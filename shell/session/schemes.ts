/*
 * Keeps one handler for each custom scheme of a session and answers paused requests with it.
 * `handle` wraps the application's function, and `answer` later finds the wrapper by the scheme of
 * the address as the application knows it, not as the engine requested it.
 */
import { type Answer, answerHere } from '../engine/answerHere.ts';
import type { PausedRequest } from '../engine/interceptor.ts';
import { addressInApplication } from '../engine/schemeAddresses.ts';

type Supported = Pick<Electron.Protocol, 'handle' | 'unhandle' | 'isProtocolHandled'>;

/** The handlers of custom schemes of a session. */
export class Schemes implements Supported {
  #handlers = new Map<string, Answer>();

  handle(scheme: string, handler: Parameters<Electron.Protocol['handle']>[1]): void {
    if (this.#handlers.has(scheme)) throw new Error('The scheme has been intercepted');
    this.#handlers.set(scheme, async (request) => {
      // `Promise.try` also catches what a handler throws synchronously. A failure and a result
      // that is no `Response` both end in the same error.
      const response = await Promise.try(handler, request as never).catch(() => undefined);
      if (response instanceof Response) return response;
      throw new Error('net::ERR_UNEXPECTED');
    });
  }
  unhandle(scheme: string): void {
    this.#handlers.delete(scheme);
  }
  isProtocolHandled(scheme: string): boolean {
    return this.#handlers.has(scheme);
  }

  static handlerFor(schemes: Schemes, url: string): Answer | undefined {
    return schemes.#handlers.get(url.slice(0, url.indexOf(':')));
  }

  /** Answers the request if its scheme has a handler. Returns whether it has one. */
  static answer(schemes: Schemes, request: PausedRequest): boolean {
    const url = addressInApplication(request.event.request.url);
    const handler = Schemes.handlerFor(schemes, url);
    if (handler) void answerHere(request, url, handler);
    return handler !== undefined;
  }
}
