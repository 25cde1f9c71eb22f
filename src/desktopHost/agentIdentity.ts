/** The colour and the name by which every surface shows an agent. */
import { agentColorIndex } from '../computerActuator/agents.ts';

/** Colours as 0xRRGGBB. */
export const OVERLAY_PALETTE: readonly number[] = [
  0x0a84ff, 0xff375f, 0x30d158, 0xff9f0a, 0xbf5af2, 0x40c8e0, 0xffd60a, 0xac8e68,
];
/** Code points of a label. */
const OVERLAY_MAX_LABEL = 32;
const INVISIBLE = /[\p{Cf}\p{Co}\p{Cn}\p{Cs}]/gu;
const SPACE = /[\p{Cc}\p{White_Space}]+/gu;

/** The index of an agent's colour. It follows from the agent's id unless the agent was given one. */
export const overlayColorIndex = (agentId: string, index?: number): number =>
  Number.isInteger(index) ? wrap(index as number) : agentColorIndex(agentId);

export const overlayColorHex = (index: number): string =>
  `#${OVERLAY_PALETTE[wrap(Math.trunc(index))]!.toString(16).padStart(6, '0')}`;

/** A label that can be shown. Agents choose their own, which must not pass for text of the application. */
export function overlayLabel(raw: string): string {
  const label = raw.replace(INVISIBLE, '').replace(SPACE, ' ').trim();
  const characters = [...label];
  if (characters.length <= OVERLAY_MAX_LABEL) return label || 'unnamed';
  return `${characters
    .slice(0, OVERLAY_MAX_LABEL - 1)
    .join('')
    .trimEnd()}…`;
}

export const overlayDisplayName = (label: string) => `Agent: ${label}`;

function wrap(index: number): number {
  const { length } = OVERLAY_PALETTE;
  return ((index % length) + length) % length;
}
