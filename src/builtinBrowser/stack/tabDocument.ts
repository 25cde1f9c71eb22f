import { HoverMoves } from './hoverMoves.ts';
import { Pinches } from './pinch.ts';
import type { StackedTab } from './stackedTab.ts';

/** One document of a tab's page: what is set for it, or has begun on it, ends with it. */
export class TabDocument {
  readonly tab: StackedTab;
  readonly pinches: Pinches;
  readonly hover: HoverMoves;

  constructor(tab: StackedTab) {
    this.tab = tab;
    this.pinches = new Pinches(this);
    this.hover = new HoverMoves(this);
  }

  /** Whether it can still take what was meant for it. */
  get isLive(): boolean {
    const { tab } = this;
    return tab.document === this && tab.isLive && !tab.entry.crashed;
  }
}
