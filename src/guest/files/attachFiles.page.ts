import type { VirtualUploadFile } from './virtualFiles.ts';

/** The reason why the element can't take that many files. Undefined if it can. */
export function refusalOfFileInput(
  element: Node | null | undefined,
  count: number,
  noun: string,
): string | undefined {
  const input = element as HTMLInputElement | null | undefined;
  if (input?.localName !== 'input' || input.type !== 'file') {
    return 'element is not an <input type="file">';
  }
  if (input.disabled) return 'element is disabled';
  const isForMany = input.multiple || input.webkitdirectory;
  return count > 1 && !isForMany ? `non-multiple ${noun} accepts at most one file` : undefined;
}

/** Gives a file input files made of bytes, or none, and fires its events as if the user had chosen them. */
export function run(
  input: HTMLInputElement,
  files: VirtualUploadFile[],
): { ok: boolean; error?: string } {
  const error = refusalOfFileInput(input, files.length, 'file chooser');
  if (error) return { ok: false, error };
  // An input in another document only takes files that were made there.
  const { DataTransfer, Event, File } = input.ownerDocument.defaultView ?? window;
  const transfer = new DataTransfer();
  for (const { name, mimeType, base64 } of files) {
    transfer.items.add(new File([Uint8Array.fromBase64(base64)], name, { type: mimeType }));
  }
  input.files = transfer.files;
  input.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
  input.dispatchEvent(new Event('change', { bubbles: true }));
  return { ok: true };
}
