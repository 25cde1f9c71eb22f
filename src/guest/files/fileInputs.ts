/**
 * Gives files to the file inputs of guests. All scripts for that run in an isolated world, out of the page's
 * reach.
 */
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

/** The file input that has opened a chooser. Pages can also open a chooser without any input. */
export interface ChooserInput {
  /** The loader id of the page's document. */
  loaderId: string;
  frameId: string;
  backendNodeId?: number | undefined;
}

/** What could be learnt of a file input. Empty if its page didn't answer. */
export interface InputDescription {
  /** The path from the page's document to the input, by which the agent can name it. */
  domPath?: DomPath;
  takesFolder?: boolean;
}

/** Resolves with an empty description if the page fails or is gone. */
export async function describeInput(
  guest: WebContents,
  input: ChooserInput,
): Promise<InputDescription> {
  const found = await callOnInput(guest, input, 'describeInput');
  if (!isRecord(found)) return {};
  const { domPath, takesFolder } = found;
  return { takesFolder: takesFolder === true, ...(isValidDomPath(domPath) && { domPath }) };
}

/** Gives a file input files made of bytes, or empties it. The page's events fire in both cases. */
export async function attachVirtualFilesToBackendNode(
  guest: WebContents,
  input: ChooserInput,
  files: VirtualUploadFile[],
): Promise<UploadResult> {
  const answer = await callOnInput(guest, input, 'attachFiles', files);
  return answer ? resultOf(answer, 'Failed to set virtual files') : actionErr(NO_TARGET_INPUT);
}

/** Gives a file input files from the disk. Rejects if the input can't be reached. */
export async function attachFilesToBackendNode(
  guest: WebContents,
  input: ChooserInput,
  files: string[],
): Promise<UploadResult> {
  await withInput(guest, input, (sessions, objectId) =>
    sessions.send('', 'DOM.setFileInputFiles', { objectId, files }),
  );
  return { ok: true };
}

/** Gives the file input at the end of the path files from the disk, or empties it. Rejects if the page fails. */
export async function setFilesAtDomPath(
  guest: WebContents,
  path: DomPath,
  files: string[],
): Promise<UploadResult> {
  const sessions = frameSessionsOf(guest);
  const page = await mainFrameOf(sessions);
  if (!page?.id) {
    return actionErr('Unable to resolve guest main frame for setInputFiles');
  }
  const contextId = await createWorld(sessions, page.id);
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
    await requireDocument(sessions, page.loaderId);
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

/** The result of a page script that is called with the input. Undefined if the script or the page fails. */
async function callOnInput(
  guest: WebContents,
  input: ChooserInput,
  script: string,
  ...args: unknown[]
): Promise<unknown> {
  try {
    const { result, exceptionDetails } = await withInput(guest, input, (sessions, objectId) =>
      callOn(sessions, objectId, script, args),
    );
    return exceptionDetails ? undefined : result.value;
  } catch {
    return undefined;
  }
}

async function withInput<Result>(
  guest: WebContents,
  { loaderId, frameId, backendNodeId }: ChooserInput,
  use: (sessions: FrameSessions, objectId: string) => Promise<Result>,
): Promise<Result> {
  const sessions = frameSessionsOf(guest);
  const executionContextId = await createWorld(sessions, frameId);
  const node = { backendNodeId, ...(executionContextId && { executionContextId }) };
  const { object } = await sessions.send('', 'DOM.resolveNode', node);
  const { objectId } = object;
  if (!objectId) throw new Error(NO_TARGET_INPUT);
  try {
    await requireDocument(sessions, loaderId);
    return await use(sessions, objectId);
  } finally {
    release(sessions, objectId);
  }
}

const mainFrameOf = async (sessions: FrameSessions) =>
  (await sessions.send('', 'Page.getFrameTree')).frameTree?.frame;

/**
 * Rejects unless the page still shows the document. Call it once an input is found: the found object is bound
 * to its renderer process, but the ids by which it is found are counted anew in each process, so after a
 * navigation they may lead to any input of the next page.
 */
async function requireDocument(sessions: FrameSessions, loaderId: string): Promise<void> {
  const page = await mainFrameOf(sessions);
  if (page.loaderId !== loaderId) throw new Error('The page has changed meanwhile');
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
