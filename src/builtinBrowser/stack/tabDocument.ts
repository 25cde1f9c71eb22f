import { HoverMoves } from './hoverMoves.ts';
import { Pinches } from './pinch.ts';
import type { StackedTab } from './stackedTab.ts';

/** One document of a tab's page, with the pinches and moves that end with it. */
export class TabDocument {
  readonly tab: StackedTab;
  readonly pinches: Pinches;
  readonly hover: HoverMoves;

  constructor(tab: StackedTab) {
    this.tab = tab;
    this.pinches = new Pinches(this);
    this.hover = new HoverMoves(this);
  }

  /** Whether this is still the page's document. */
  get isLive(): boolean {
    const { tab } = this;
    return tab.document === this && tab.isLive && !tab.entry.crashed;
  }
}
