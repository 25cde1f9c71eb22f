/** Works on the file inputs of guests, from a world that their pages can't reach. */
import type { Protocol } from 'devtools-protocol';
import type { WebContents } from 'electron';
import { isRecord } from '../../util/isRecord.ts';
import { pageCall, pageFunction } from '../../util/pageCall.ts';
import { type FrameSessions, frameSessionsOf } from '../frameSessions.ts';
import type { DomPath } from '../frames/ownerGeometry.ts';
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
  const sessions = frameSessionsOf(guest);
  const { frameTree } = await sessions.send('', 'Page.getFrameTree');
  if (!frameTree?.frame.id) {
    return actionErr('Unable to resolve guest main frame for setInputFiles');
  }
  const contextId = await createWorld(sessions, frameTree.frame.id);
  if (!contextId) return actionErr('Unable to create isolated world for setInputFiles');
  const { result, exceptionDetails } = await sessions.send('', 'Runtime.evaluate', {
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
    if (files.length === 0) return await emptyInput(sessions, objectId);
    await sessions.send('', 'DOM.setFileInputFiles', { objectId, files });
    return { ok: true };
  } finally {
    release(sessions, objectId);
  }
}

async function emptyInput(sessions: FrameSessions, objectId: string): Promise<UploadResult> {
  const { result, exceptionDetails } = await callOn(sessions, objectId, 'attachFiles', [[]]);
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
  const sessions = frameSessionsOf(guest);
  let objectId: string | undefined;
  try {
    const executionContextId = await createWorld(sessions, frameId);
    const node = { backendNodeId, ...(executionContextId && { executionContextId }) };
    const { object } = await sessions.send('', 'DOM.resolveNode', node);
    objectId = object.objectId;
    if (!objectId) return undefined;
    const { result, exceptionDetails } = await callOn(sessions, objectId, script, args);
    return exceptionDetails ? undefined : result.value;
  } catch {
    return undefined;
  } finally {
    if (objectId) release(sessions, objectId);
  }
}

const callOn = (sessions: FrameSessions, objectId: string, script: string, args: unknown[]) =>
  sessions.send('', 'Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: pageFunction(script),
    arguments: args.map((value) => ({ value })),
    returnByValue: true,
  });

async function createWorld(sessions: FrameSessions, frameId: string): Promise<number | undefined> {
  const world = { frameId, worldName: WORLD_NAME };
  return (await sessions.send('', 'Page.createIsolatedWorld', world)).executionContextId;
}

function release(sessions: FrameSessions, objectId: string): void {
  sessions.send('', 'Runtime.releaseObject', { objectId }).catch(() => {});
}

function resultOf(answer: unknown, fallback: string): UploadResult {
  if (isRecord(answer) && answer.ok === true) return { ok: true };
  const error = isRecord(answer) && typeof answer.error === 'string' ? answer.error : '';
  return actionErr(error || fallback);
}

const textOf = ({ exception, text }: Protocol.Runtime.ExceptionDetails) =>
  exception?.description ?? text;
