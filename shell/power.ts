import { offer } from './offered.ts';

const blockers = new Map<number, string>();
let lastId = 0;

/** Reasons for which the application keeps the computer awake now. */
export const powerBlockers = () => [...blockers.values()];

export const powerSaveBlocker = offer('powerSaveBlocker', {
  start: (type: string) => {
    blockers.set(++lastId, type);
    return lastId;
  },
  stop: (id: number) => blockers.delete(id),
  isStarted: (id: number) => blockers.has(id),
});
