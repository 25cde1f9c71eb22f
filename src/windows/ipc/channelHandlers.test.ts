/*
 * Checks how `handleChannels` routes, refuses and replaces handlers, using an in-memory `ipcMain`
 * that keeps invoke handlers in a map and other listeners in an event emitter. Each test registers
 * handlers, then calls or emits as a page would, with a sender whose `isLocal` flag decides
 * whether the guard throws. The channels in the first two tests need rows in `channelRules`, as
 * their kind decides which of the two registries is used.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { IpcMain } from 'electron';
import { type Guard, type Handlers, handleChannels } from './channelHandlers.ts';

type Invoke = (event: object, ...args: unknown[]) => Promise<unknown>;

function openIpc() {
  const invokes = new Map<string, Invoke>();
  const listeners = new EventEmitter();
  const ipcMain = Object.assign(listeners, {
    // Also runs before the first registration of a channel, when there is nothing to delete.
    removeHandler: (channel: string) => void invokes.delete(channel),
    handle(channel: string, handler: Invoke) {
      // Electron refuses a second handler too, so registering again works only if `removeHandler`
      // ran before.
      if (invokes.has(channel)) throw new Error(`A second handler for ${channel}`);
      invokes.set(channel, handler);
    },
  }) as unknown as IpcMain;
  return { ipcMain, invokes, listeners };
}

const sender = (isLocal: boolean) => ({ sender: { isLocal } });
const localOnly: Guard = (channel, event) => {
  const { isLocal } = event.sender as unknown as { isLocal: boolean };
  if (!isLocal) throw new Error(`${channel} is refused`);
};

test("a refused sender gets an error, null or nothing, and its handler isn't called", async () => {
  const { ipcMain, invokes, listeners } = openIpc();
  const heard: unknown[] = [];
  const handlers: Handlers = {
    'wsl:connect': (_event, distro) => heard.push(distro),
    'webview:prompt-subscriber-state': (_event, subscribed) => heard.push(subscribed),
    'webview:human-prompt-sync': (event, prompt) => {
      event.returnValue = prompt;
    },
  };
  handleChannels(ipcMain, handlers, { local: localOnly });
  const connect = invokes.get('wsl:connect') as Invoke;
  await assert.rejects(connect(sender(false), 'a'), { message: 'wsl:connect is refused' });
  await connect(sender(true), 'b');

  // The refusal has to be caught inside the listener: an error would come out of `emit` and fail
  // the test here.
  listeners.emit('webview:prompt-subscriber-state', sender(false), 'c');
  listeners.emit('webview:prompt-subscriber-state', sender(true), 'd');
  assert.deepEqual(heard, ['b', 'd']);

  const ask = (isLocal: boolean) => {
    // Starts as undefined, so a null can only have been set by the refusal.
    const event = { ...sender(isLocal), returnValue: undefined };
    listeners.emit('webview:human-prompt-sync', event, 'text');
    return event.returnValue;
  };
  assert.deepEqual([ask(false), ask(true)], [null, 'text']);
});

test('handlers that are registered again replace the earlier ones', async () => {
  const { ipcMain, invokes, listeners } = openIpc();
  const heard: string[] = [];
  const register = (name: string) =>
    handleChannels(
      ipcMain,
      {
        'notification:send': () => name,
        'webview:prompt-subscriber-state': () => heard.push(name),
      },
      { local: localOnly },
    );
  register('first');
  register('second');
  assert.equal(await invokes.get('notification:send')?.(sender(true)), 'second');
  // If the first listener had stayed, `heard` would be `['first', 'second']`.
  listeners.emit('webview:prompt-subscriber-state', sender(true));
  assert.deepEqual(heard, ['second']);
});

test("a handler for an unknown channel, or without its guard, can't be registered", () => {
  const { ipcMain } = openIpc();
  // Passes no guards, so a known channel for local callers gets as far as the guard check, while
  // an unknown one fails before it.
  const register = (channel: string) => () => handleChannels(ipcMain, { [channel]: () => {} });
  assert.throws(register('no:such-channel'), /No page knows the channel/);
  assert.throws(register('wsl:connect'), /needs a guard for "local" callers/);
});
