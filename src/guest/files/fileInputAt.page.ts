import type { DomPath, DomPathStep } from '../frames/ownerGeometry.ts';
import { refusalOf } from './attachFiles.page.ts';

/** The input at the end of a path from the page's document, or why it takes no such files. */
export function run(path: DomPath, count: number): HTMLInputElement | string {
  const target = path.reduce<Node | null | undefined>(follow, document);
  return refusalOf(target, count, 'file input') ?? (target as HTMLInputElement);
}

/** Nothing for closed shadow roots, and for frames of other sites. */
function follow(node: Node | null | undefined, step: DomPathStep): Node | null | undefined {
  if (step.kind === 'child') return node?.childNodes[step.index];
  if (step.kind === 'shadow') return (node as Element | null | undefined)?.shadowRoot;
  return (node as HTMLIFrameElement | null | undefined)?.contentDocument;
}
