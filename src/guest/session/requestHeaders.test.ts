/*
 * Adds three rewriters to a fake session and sends one request through the single listener that
 * they share. Each adds a header whose value is the number of headers it was given, which reveals
 * the order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { OnBeforeSendHeadersListenerDetails, Session } from 'electron';
import { addGuestRequestHeaderRewriter, type RequestHeaders } from './requestHeaders.ts';

type Hook = (
  details: OnBeforeSendHeadersListenerDetails,
  answer: (response: { requestHeaders: RequestHeaders }) => void,
) => void;

test('each header rewriter gets the last one’s headers, and one that throws stops no request', (t) => {
  t.mock.method(console, 'error', () => {});
  const hooks: Hook[] = [];
  const webRequest = { onBeforeSendHeaders: (hook: Hook) => hooks.push(hook) };
  const session = { webRequest } as unknown as Session;
  const add = (name: string) =>
    addGuestRequestHeaderRewriter(session, (_details, headers) => {
      // The failing rewriter's turn leaves the headers as they were: `first` sees one header,
      // `last` sees `own` and `first`, hence '2'.
      if (name === 'broken') throw new Error('Broken');
      return { ...headers, [name]: `${Object.keys(headers).length}` };
    });
  for (const name of ['first', 'broken', 'last']) add(name);
  assert.equal(hooks.length, 1);
  const sent: RequestHeaders[] = [];
  const details = { requestHeaders: { own: '0' } } as unknown as OnBeforeSendHeadersListenerDetails;
  hooks[0]?.(details, ({ requestHeaders }) => sent.push(requestHeaders));
  assert.deepEqual(sent, [{ own: '0', first: '1', last: '2' }]);
});
