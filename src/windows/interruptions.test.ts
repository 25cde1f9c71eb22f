/*
 * Drives the limiter with a bare event emitter in place of a page, so that clicks and key presses
 * can be sent by hand.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { WebContents } from 'electron';
import { interruptionLimitPerPage } from './interruptions.ts';

test('a page may interrupt its user ten times a minute, and once more for each click', () => {
  const page = Object.assign(new EventEmitter(), { isDestroyed: () => false });
  const mayOpen = interruptionLimitPerPage();
  const opened = (count: number) =>
    Array.from({ length: count }, () => mayOpen(page as unknown as WebContents)).filter(Boolean)
      .length;
  assert.equal(opened(30), 10);
  for (let click = 1; click <= 30; click++) {
    page.emit('before-mouse-event', {}, { type: 'mouseDown' });
    // Typing is no click.
    page.emit('before-input-event', {}, { type: 'keyDown', key: 'a' });
    // The minute's ten are used up, so of these two requests the click pays for the first and the
    // second is refused.
    assert.equal(opened(2), 1, `click ${click}`);
  }
  page.emit('before-input-event', {}, { type: 'keyDown', key: 'a' });
  assert.equal(opened(1), 0);
});
