import type { Protocol } from 'devtools-protocol';
import { OUTSIDE } from './catcherState.ts';

type DragEvent = Protocol.Input.DispatchDragEventRequest;

/**
 * A cancelled drag is over for the page that began it only. The one below it would wait for the drop
 * for ever, so it sees the drag leave first.
 */
export const cancellationOf = (cancel: DragEvent): DragEvent[] => [
  { ...cancel, type: 'dragOver', ...OUTSIDE },
  cancel,
];
