/*
 * Starts the shell, loads a page with a single file input and finds that input through the
 * debugger. It then validates and attaches the same made-up files three times, printing the time
 * of both steps and the growth in memory. A refusal at either step throws, so that a failed round
 * isn't reported as a fast one.
 */
import { WebContentsView } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { attachVirtualFilesToBackendNode } from './fileInputs.ts';
import { validateVirtualUploadFiles } from './virtualFiles.ts';

const MIB = 1024 * 1024;
/**
 * One file may have at most 10 MiB, so it takes three to reach the total.
 */
const SIZES = [10, 10, 5];

/**
 * Measures how long 25 MiB of made-up files, the most that an agent may send at once, take on their way into a
 * page.
 */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  const guest = new WebContentsView().webContents;
  await guest.loadURL('data:text/html,<input type="file" multiple>');
  guest.debugger.attach();
  await guest.debugger.sendCommand('DOM.enable');
  const { root } = await guest.debugger.sendCommand('DOM.getDocument', { depth: -1 });
  const { nodeId } = await guest.debugger.sendCommand('DOM.querySelector', {
    nodeId: root.nodeId,
    selector: 'input',
  });
  // `nodeId` comes from this session's copy of the document, while attaching needs the backend id.
  const { node } = await guest.debugger.sendCommand('DOM.describeNode', { nodeId });
  const { frameTree } = await guest.debugger.sendCommand('Page.getFrameTree');
  const { id: frameId, loaderId } = frameTree.frame;
  const input = { loaderId, frameId, backendNodeId: node.backendNodeId };
  // Encoded before the clock starts, so that only validation and attachment are measured.
  const entries = SIZES.map((size, index) => ({
    name: `file ${index}`,
    base64: Buffer.alloc(size * MIB, index).toString('base64'),
  }));

  for (const round of ['first', 'second', 'third']) {
    const before = process.memoryUsage().rss;
    const start = performance.now();
    const files = validateVirtualUploadFiles(entries);
    const checked = performance.now();
    if (!Array.isArray(files)) throw new Error(files.error);
    const result = await attachVirtualFilesToBackendNode(guest, input, files);
    if (!result.ok) throw new Error(result.error);
    const [check, attach] = [checked - start, performance.now() - checked];
    // Memory freed during the round can make this negative.
    const grown = (process.memoryUsage().rss - before) / MIB;
    console.log(
      `  25 MiB, ${round} time`.padEnd(28),
      `checked in ${check.toFixed(0)} ms, attached in ${attach.toFixed(0)} ms, +${grown.toFixed(0)} MiB`,
    );
  }
  guest.close();
  await stop();
}
