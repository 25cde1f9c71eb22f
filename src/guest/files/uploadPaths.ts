import { type DomPath, isValidDomPath as isDomPath } from '../frames/ownerGeometry.ts';

const MAX_CHILD_INDEX = 100_000;

/** Whether the value can be the path of a file input. */
export const isValidDomPath = (value: unknown): value is DomPath =>
  isDomPath(value) && value.every((step) => step.kind !== 'child' || step.index <= MAX_CHILD_INDEX);
