import type { DomPath, DomPathStep } from '../frames/ownerGeometry.ts';
import { refusalOfFileInput } from './attachFiles.page.ts';
import { FOLDER_INPUT_REFUSAL } from './uploadResults.ts';

/**
 * The file input at the end of a path from the page's document, or the reason why it can't take files from the
 * disk.
 */
export function run(path: DomPath, count: number): HTMLInputElement | string {
  const target = path.reduce<Node | null | undefined>(follow, document);
  const refusal = refusalOfFileInput(target, count, 'file input');
  if (refusal) return refusal;
  const input = target as HTMLInputElement;
  return input.webkitdirectory && count > 0 ? FOLDER_INPUT_REFUSAL : input;
}

/**
 * Takes one step of the path. Undefined or null where it leads into a closed shadow root or a frame of another
 * origin.
 */
function follow(node: Node | null | undefined, step: DomPathStep): Node | null | undefined {
  if (step.kind === 'child') return node?.childNodes[step.index];
  if (step.kind === 'shadow') return (node as Element | null | undefined)?.shadowRoot;
  return (node as HTMLIFrameElement | null | undefined)?.contentDocument;
}
