import type { DomPath, DomPathStep } from '../frames/ownerGeometry.ts';
import { refusalOf } from './attachFiles.page.ts';
import { FOLDER_INPUT_REFUSAL } from './uploadResults.ts';

/** The input at the end of a path from the page's document, or why it takes no such files from the disk. */
export function run(path: DomPath, count: number): HTMLInputElement | string {
  const target = path.reduce<Node | null | undefined>(follow, document);
  const refusal = refusalOf(target, count, 'file input');
  if (refusal) return refusal;
  const input = target as HTMLInputElement;
  return input.webkitdirectory && count > 0 ? FOLDER_INPUT_REFUSAL : input;
}

/** Nothing for closed shadow roots, and for frames of other sites. */
function follow(node: Node | null | undefined, step: DomPathStep): Node | null | undefined {
  if (step.kind === 'child') return node?.childNodes[step.index];
  if (step.kind === 'shadow') return (node as Element | null | undefined)?.shadowRoot;
  return (node as HTMLIFrameElement | null | undefined)?.contentDocument;
}
