import type { Protocol } from 'devtools-protocol';

type DragEvent = Protocol.Input.DispatchDragEventRequest;

/**
 * A cancelled drag is over for the page that began it only. The one below it would wait for the drop
 * for ever, so it sees the drag leave first.
 */
export const cancellationOf = (cancel: DragEvent): DragEvent[] => [
  { ...cancel, type: 'dragOver', x: -1, y: -1 },
  cancel,
];
