import type { ComputerVisualHint } from '../actuator/proto/gen/computer_payload_pb.js';
import type { SurfaceRect } from './driver/contract.ts';

const within = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);
const share = (value: number) => (Number.isFinite(value) ? within(value, 0, 1) : 0.5);

/** Where in its window an element action is shown to the user. */
export function hintedPlacement(
  hint: Pick<ComputerVisualHint, 'u' | 'v'> | undefined,
  window: SurfaceRect | undefined,
  element?: SurfaceRect,
): { point: { x: number; y: number }; bounds?: SurfaceRect } | undefined {
  if (!hint || !window || !(window.width > 0 && window.height > 0)) return undefined;
  const point = {
    x: window.x + share(hint.u) * window.width,
    y: window.y + share(hint.v) * window.height,
  };
  if (!element) return { point };
  const width = within(element.width, 0, window.width);
  const height = within(element.height, 0, window.height);
  const x = within(point.x - width / 2, window.x, window.x + window.width - width);
  const y = within(point.y - height / 2, window.y, window.y + window.height - height);
  return { point, bounds: { x, y, width, height } };
}
