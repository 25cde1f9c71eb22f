/** Works on the file inputs of guests, from a world that their pages can't reach. */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import { pageCall, pageFunction } from '../../util/pageCall.ts';
import type { DomPath } from '../frames/ownerGeometry.ts';
import { sendToSession } from '../frames/sendToSession.ts';
import { isValidDomPath } from './uploadPaths.ts';
import { actionErr, type UploadResult } from './uploadResults.ts';
import type { VirtualUploadFile } from './virtualFiles.ts';

const WORLD_NAME = 'vmr_file_upload';
export const NO_TARGET_INPUT = 'Intercepted file chooser did not expose a target input node';

/** The input that has opened a chooser. Pages can also open one without any. */
export interface ChooserInput {
  frameId: string;
  backendNodeId?: number | undefined;
}

/** The way from the page's document to the input, by which the agent can name it. */
export async function resolveConnectedDomPathForBackendNode(
  guest: WebContents,
  input: ChooserInput,
): Promise<DomPath | undefined> {
  const found = await callOnInput(guest, input, 'frameOwner');
  return isRecord(found) && isValidDomPath(found.domPath) ? found.domPath : undefined;
}

/** Gives the input files made of bytes. Without any it is emptied, and its page hears of that. */
export async function attachVirtualFilesToBackendNode(
  guest: WebContents,
  input: ChooserInput,
  files: VirtualUploadFile[],
): Promise<UploadResult> {
  const answer = await callOnInput(guest, input, 'attachFiles', files);
  return answer ? resultOf(answer, 'Failed to set virtual files') : actionErr(NO_TARGET_INPUT);
}

/** Gives the input at the end of the path files from the disk, or none. Rejects if the page fails. */
export async function setFilesAtDomPath(
  guest: WebContents,
  path: DomPath,
  files: string[],
): Promise<UploadResult> {
  const { debugger: connection } = guest;
  const { frameTree } = await sendToSession(connection, '', 'Page.getFrameTree');
  if (!frameTree?.frame.id) {
    return actionErr('Unable to resolve guest main frame for setInputFiles');
  }
  const contextId = await createWorld(guest, frameTree.frame.id);
  if (!contextId) return actionErr('Unable to create isolated world for setInputFiles');
  const { result, exceptionDetails } = await sendToSession(connection, '', 'Runtime.evaluate', {
    expression: pageCall('fileInputAt', path, files.length),
    contextId,
  });
  const { objectId, value } = result;
  if (exceptionDetails) {
    return actionErr(textOf(exceptionDetails) || 'Failed to resolve <input type="file">');
  }
  if (typeof value === 'string') return actionErr(value);
  if (!objectId) return actionErr('Target <input type="file"> could not be resolved');
  try {
    if (files.length === 0) return await emptyInput(guest, objectId);
    await sendToSession(connection, '', 'DOM.setFileInputFiles', { objectId, files });
    return { ok: true };
  } finally {
    release(guest, objectId);
  }
}

async function emptyInput(guest: WebContents, objectId: string): Promise<UploadResult> {
  const { result, exceptionDetails } = await callOn(guest, objectId, 'attachFiles', [[]]);
  const fallback = 'Failed to clear file input';
  if (exceptionDetails) return actionErr(textOf(exceptionDetails) || fallback);
  return resultOf(result.value, fallback);
}

/** What the page script gives for the input; nothing if either can't be reached. */
async function callOnInput(
  guest: WebContents,
  { frameId, backendNodeId }: ChooserInput,
  script: string,
  ...args: unknown[]
): Promise<unknown> {
  if (!backendNodeId) return undefined;
  let objectId: string | undefined;
  try {
    const executionContextId = await createWorld(guest, frameId);
    const node = { backendNodeId, ...(executionContextId && { executionContextId }) };
    const { object } = await sendToSession(guest.debugger, '', 'DOM.resolveNode', node);
    objectId = object.objectId;
    if (!objectId) return undefined;
    const { result, exceptionDetails } = await callOn(guest, objectId, script, args);
    return exceptionDetails ? undefined : result.value;
  } catch {
    return undefined;
  } finally {
    if (objectId) release(guest, objectId);
  }
}

const callOn = (guest: WebContents, objectId: string, script: string, args: unknown[]) =>
  sendToSession(guest.debugger, '', 'Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: pageFunction(script),
    arguments: args.map((value) => ({ value })),
    returnByValue: true,
  });

async function createWorld(guest: WebContents, frameId: string): Promise<number | undefined> {
  const world = { frameId, worldName: WORLD_NAME };
  const answer = await sendToSession(guest.debugger, '', 'Page.createIsolatedWorld', world);
  return answer.executionContextId;
}

function release({ debugger: connection }: WebContents, objectId: string): void {
  sendToSession(connection, '', 'Runtime.releaseObject', { objectId }).catch(() => {});
}

function resultOf(answer: unknown, fallback: string): UploadResult {
  if (isRecord(answer) && answer.ok === true) return { ok: true };
  const error = isRecord(answer) && typeof answer.error === 'string' ? answer.error : '';
  return actionErr(error || fallback);
}

const textOf = ({ exception, text }: Protocol.Runtime.ExceptionDetails) =>
  exception?.description ?? text;
