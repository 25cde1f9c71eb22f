/*
 * Makes requests for the application through the traffic of a session. `request` prefers a given
 * session over a partition name, while `fetch` offers no such choice and uses a fixed partition.
 */
import { electronModule } from '../electronObject.ts';
import { ClientRequest, fetchWith } from './clientRequest.ts';
import { Session, sessionFor } from './session.ts';

type Options = Electron.ClientRequestConstructorOptions;

export const net = electronModule('net', {
  request: (asked: Options | string) => {
    const options = typeof asked === 'string' ? { url: asked } : asked;
    const session = options.session as unknown as Session | undefined;
    const { partition = '' } = options;
    return new ClientRequest(options, Session.trafficOf(session ?? sessionFor(partition)));
  },
  fetch: (input: string | Request, init?: RequestInit) =>
    fetchWith(Session.trafficOf(sessionFor('')), input, init),
});
