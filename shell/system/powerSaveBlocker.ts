/*
 * Hands out ids that count up from 1, so a stopped id isn't given out again.
 */
import { electronModule } from '../electronObject.ts';

const blockers = new Set<number>();
let lastId = 0;

export const powerSaveBlocker = electronModule('powerSaveBlocker', {
  start: () => {
    blockers.add(++lastId);
    return lastId;
  },
  stop: (id: number) => blockers.delete(id),
  isStarted: (id: number) => blockers.has(id),
});
