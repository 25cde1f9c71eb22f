/*
 * Drives the tracking of a guest through fake events, without a real page or debugger. Each test
 * opens its own guest, emits responses, commits and failures in a chosen order, and compares the
 * states published since it last looked. A state is written as one line: address, level, mixed
 * content and certificate error.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { WebContents } from 'electron';
import { findGuestSecurity, trackGuestSecurityState } from './securityState.ts';

const PAGE = 'https://a.test/page';
const securityDetails = { subjectName: 'a.test', issuer: 'X', validFrom: 1, validTo: 2 };
let lastId = 100;

/** A fake guest. The test emits the events of its loads, in any order. */
async function openGuest() {
  let isAttached = false;
  const sent: string[] = [];
  const connection = Object.assign(new EventEmitter(), {
    isAttached: () => isAttached,
    attach() {
      isAttached = true;
    },
    // Every command gets the same answer, of which only the id of the main frame is read.
    async sendCommand(method: string) {
      sent.push(method);
      return { frameTree: { frame: { id: 'main' } } };
    },
  });
  const guest = Object.assign(new EventEmitter(), {
    id: ++lastId,
    session: {},
    debugger: connection,
    isDestroyed: () => false,
  });
  const published: string[] = [];
  trackGuestSecurityState(guest as unknown as WebContents, {
    onChange: ({ url, level, mixedContent = '', certificateError = '' }) =>
      published.push([url, level, mixedContent, certificateError].join(' ').trim()),
  });
  // Lets the answer with the main frame's id arrive. Until then documents of any frame count as
  // the page's own.
  await setImmediate();
  return {
    guest,
    sent,
    // Empties the list as it reads it, so each check sees new states only.
    published: () => published.splice(0),
    respond(url: string, type = 'Document', frameId = 'main') {
      const response = { url, headers: {}, securityState: 'secure', securityDetails };
      connection.emit('message', {}, 'Network.responseReceived', { type, frameId, response });
    },
    commit: (url: string) => guest.emit('did-navigate', {}, url),
    fail: (code: number, description: string, url: string, isMainFrame = true) =>
      guest.emit('did-fail-load', {}, code, description, url, isMainFrame),
    detach() {
      isAttached = false;
      connection.emit('detach', {}, 'target closed');
    },
  };
}

test('a document gets the details of its response, whichever comes first', async () => {
  const { respond, commit, published, guest } = await openGuest();
  respond(PAGE);
  assert.deepEqual(published(), []);
  // The fragment is ignored when the response is looked up, but kept in the published address.
  commit(`${PAGE}#part`);
  assert.deepEqual(published(), [`${PAGE}#part secure`]);
  // The document comes first here, so it is neutral until its response raises it to secure.
  commit('https://b.test/');
  respond('https://b.test/');
  assert.deepEqual(published(), ['https://b.test/ neutral', 'https://b.test/ secure']);
  respond('https://c.test/', 'Document', 'inner');
  guest.emit('did-navigate-in-page', {}, 'https://b.test/#inner', false);
  assert.deepEqual(published(), []);
  guest.emit('did-navigate-in-page', {}, 'https://b.test/#x', true);
  assert.deepEqual(published(), ['https://b.test/#x secure']);
});

test('of too many responses without a document the oldest are forgotten', async () => {
  const { respond, commit, published } = await openGuest();
  // Nine responses for eight places: the one for page 0 is dropped, the one for page 1 is still
  // there.
  for (let page = 0; page < 9; page++) respond(`${PAGE}${page}`);
  commit(`${PAGE}0`);
  commit(`${PAGE}1`);
  assert.deepEqual(published(), [`${PAGE}0 neutral`, `${PAGE}1 secure`]);
});

test('mixed content is reported once for each kind, until the next document', async () => {
  const { respond, commit, published } = await openGuest();
  respond(PAGE);
  commit(PAGE);
  published();
  // Loopback over http doesn't count as mixed content.
  respond('http://localhost/x.js', 'Script');
  respond('http://b.test/x.png', 'Image');
  respond('http://b.test/x.mp4', 'Media');
  respond('http://b.test/x.css', 'Stylesheet');
  // Passive content after active publishes nothing, or the page would go back from dangerous to
  // insecure.
  respond('http://b.test/x.png', 'Image');
  assert.deepEqual(published(), [`${PAGE} insecure passive`, `${PAGE} dangerous active`]);
  // The response is still remembered, so the same address is secure again once the mixed content
  // is reset.
  commit(PAGE);
  assert.deepEqual(published(), [`${PAGE} secure`]);
});

test('a load that fails by a TLS error is dangerous', async () => {
  const { fail, published } = await openGuest();
  fail(-3, 'ERR_ABORTED', PAGE);
  fail(-201, 'ERR_CERT_DATE_INVALID', PAGE, false);
  assert.deepEqual(published(), []);
  fail(-107, 'ERR_SSL_PROTOCOL_ERROR', PAGE);
  fail(-102, 'ERR_CONNECTION_REFUSED', PAGE);
  // The two spaces stand around the empty mixed content.
  assert.deepEqual(published(), [
    `${PAGE} dangerous  net::ERR_SSL_PROTOCOL_ERROR`,
    `${PAGE} neutral`,
  ]);
});

test('a page that loads while the debugger is detached is neutral', async () => {
  const { respond, commit, detach, guest, sent, published } = await openGuest();
  respond(PAGE);
  commit(PAGE);
  // Empties the array in place, because the fake connection keeps pushing to this same one.
  sent.length = 0;
  detach();
  // The detach has cleared the remembered responses, so this document finds none and falls back to
  // neutral.
  commit(PAGE);
  assert.deepEqual(published(), [`${PAGE} secure`, `${PAGE} neutral`, `${PAGE} neutral`]);
  // As another module does, without enabling network events.
  guest.debugger.attach();
  // The debugger is attached already, but the commands must be sent again because tracking ended
  // with the detach.
  guest.emit('did-start-navigation', {});
  assert.deepEqual(sent, ['Network.enable', 'Page.getFrameTree']);
});

test('each new security state has a higher number, over all guests', async () => {
  const [one, other] = [await openGuest(), await openGuest()];
  const stateOf = ({ guest }: typeof one) =>
    findGuestSecurity(guest as unknown as WebContents)?.state;
  // A missing state would give 0 on both sides and fail the next check.
  const first = stateOf(other)?.seq ?? 0;
  assert.ok((stateOf(one)?.seq ?? 0) < first);
  one.commit(PAGE);
  assert.ok((stateOf(one)?.seq ?? 0) > first);
});
