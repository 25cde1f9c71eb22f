import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Session, WebContents } from 'electron';
import { registerGuestAgentControlPredicate } from '../agentControl.ts';
import { configureSessionAgentPermissionPolicy } from './permissions.ts';

type Handler = (page: WebContents | null, name: string, answer: (ok: boolean) => void) => void;

test('no page may record the screen, and an agent’s page gets no fullscreen, pointer lock, keyboard lock or camera', () => {
  const handlers: Handler[] = [];
  const session = { setPermissionRequestHandler: (handler: Handler) => handlers.push(handler) };
  // Configuring the same session twice must install a single handler.
  for (let guest = 0; guest < 2; guest++) {
    configureSessionAgentPermissionPolicy(session as unknown as Session);
  }
  assert.equal(handlers.length, 1);

  const screen = ['fullscreen', 'automatic-fullscreen', 'pointerLock', 'keyboardLock'];
  const names = [...screen, 'media', 'geolocation'];
  const asked = [...names, 'display-capture'];
  const grantedTo = (page: { id: number } | null) =>
    asked.filter((name) => {
      // A request that isn't answered before the handler returns counts as refused.
      let granted = false;
      handlers[0]?.(page as WebContents | null, name, (ok) => {
        granted = ok;
      });
      return granted;
    });
  const letGo = registerGuestAgentControlPredicate((id) => id === 1);
  assert.deepEqual(grantedTo({ id: 1 }), ['geolocation']);
  assert.deepEqual(grantedTo({ id: 2 }), names);
  // Without a page there is nobody to be in control, so only the recording of the screen is
  // refused.
  assert.deepEqual(grantedTo(null), names);
  letGo();
  assert.deepEqual(grantedTo({ id: 1 }), names);
});
