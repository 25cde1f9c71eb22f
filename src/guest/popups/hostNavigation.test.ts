/*
 * Uses a bare event emitter as the Hub page, so that the listeners on it can be counted while
 * three guests subscribe, hear navigations and leave one by one.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebContents } from 'electron';
import { subscribeHostNavigation } from './hostNavigation.ts';

test('all guests that follow their Hub page share two listeners on it, which go with the last guest', () => {
  const host = Object.assign(new EventEmitter(), { isDestroyed: () => false });
  const heard: string[] = [];
  const undo = ['a', 'b', 'c'].map((name) =>
    subscribeHostNavigation(host as unknown as WebContents, (url, isMainFrame) => {
      heard.push(`${name} ${url} ${isMainFrame}`);
      // Removes b while the first event is still being handed out. The undo list is filled by
      // then, as events are emitted only after all three have subscribed.
      if (name === 'a') undo[1]?.();
    }),
  );
  const count = () =>
    host.listenerCount('did-navigate') + host.listenerCount('did-navigate-in-page');
  assert.equal(count(), 2);
  host.emit('did-navigate', {}, '/one', 200, 'OK');
  host.emit('did-navigate-in-page', {}, '/one#x', false);
  // A guest that unsubscribes during a navigation is still told of it.
  assert.deepEqual(heard, [
    ...['a', 'b', 'c'].map((name) => `${name} /one true`),
    ...['a', 'c'].map((name) => `${name} /one#x false`),
  ]);
  undo[0]?.();
  // Undoing twice must not disturb c, which still needs the shared listeners.
  undo[0]?.();
  assert.equal(count(), 2);
  undo[2]?.();
  assert.equal(count(), 0);
  // Without a Hub page the caller still gets a function that it can call, and this calls it.
  assert.doesNotThrow(subscribeHostNavigation(undefined, () => {}));
});
