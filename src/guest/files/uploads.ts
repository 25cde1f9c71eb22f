/** Brings files of the agent to the inputs of a page. */
import type { WebContents } from 'electron';
import { frameSessionsOf } from '../frameSessions.ts';
import { ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import {
  attachFilesToBackendNode,
  attachVirtualFilesToBackendNode,
  type ChooserInput,
  NO_TARGET_INPUT,
  setFilesAtDomPath,
} from './fileInputs.ts';
import { isGuestOnProtectedIdp } from './protectedSignIns.ts';
import { resolveStagedUploadFilesMetadata, type StagedUploadOptions } from './stagedUploads.ts';
import { isValidDomPath } from './uploadPaths.ts';
import {
  actionErr,
  FOLDER_INPUT_REFUSAL,
  idpBlockedErr,
  type UploadRefusal,
  type UploadResult,
} from './uploadResults.ts';
import { validateVirtualUploadFiles } from './virtualFiles.ts';

/** Names staged files. The folder was set for the conversation, whatever the page has said. */
export interface StagedUploadRequest extends StagedUploadOptions {
  files?: unknown;
  allowedUploadsDir?: unknown;
}

/** The Hub page's answer to a chooser. Without any files the input is emptied. */
export interface GuestFileChooserDecision extends StagedUploadRequest {
  chooserId?: unknown;
  virtualFiles?: unknown;
}

export interface SetInputFilesRequest extends StagedUploadRequest {
  domPath?: unknown;
}

/** An intercepted chooser that waits for its files. */
export interface OpenChooser extends ChooserInput {
  multiple: boolean;
  takesFolder: boolean;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** What is known of staged files, for the Hub page to look at before it attaches them. */
export function resolveGuestUploadFiles(
  request: (StagedUploadRequest & { uploadsRoot?: unknown }) | undefined,
) {
  return resolveStagedUploadFilesMetadata(
    request?.uploadsRoot,
    listOf(request?.files),
    request ?? {},
  );
}

function stagedPathsOf(request: StagedUploadRequest): string[] | UploadRefusal {
  const { allowedUploadsDir, files } = request;
  const staged = resolveStagedUploadFilesMetadata(allowedUploadsDir, listOf(files), request);
  return staged.ok ? staged.files.map(({ realPath }) => realPath) : staged;
}

/** A decision that is refused leaves the chooser open; `consume` is called as soon as it isn't. */
export function applyInterceptedChooserDecision(
  guest: WebContents,
  chooser: OpenChooser,
  decision: GuestFileChooserDecision,
  consume: () => void,
): Promise<UploadResult> {
  const virtualFiles = listOf(decision.virtualFiles);
  return virtualFiles.length > 0
    ? answerWithVirtualFiles(guest, chooser, virtualFiles, consume)
    : answerWithStagedFiles(guest, chooser, decision, consume);
}

const takes = ({ multiple, takesFolder }: OpenChooser, files: unknown[]) =>
  multiple || takesFolder || files.length <= 1;
const TOO_MANY = actionErr('non-multiple file chooser accepts at most one file');

async function answerWithVirtualFiles(
  guest: WebContents,
  chooser: OpenChooser,
  entries: unknown[],
  consume: () => void,
): Promise<UploadResult> {
  const files = validateVirtualUploadFiles(entries);
  if (!Array.isArray(files)) return files;
  if (!takes(chooser, files)) return TOO_MANY;
  consume();
  await answerWithNothing(guest, chooser);
  return attachVirtualFilesToBackendNode(guest, chooser, files);
}

async function answerWithStagedFiles(
  guest: WebContents,
  chooser: OpenChooser,
  decision: GuestFileChooserDecision,
  consume: () => void,
): Promise<UploadResult> {
  if (!takes(chooser, listOf(decision.files))) return TOO_MANY;
  if (chooser.takesFolder && listOf(decision.files).length > 0) {
    return actionErr(FOLDER_INPUT_REFUSAL);
  }
  const files = stagedPathsOf(decision);
  if (!Array.isArray(files)) return files;
  consume();
  if (!chooser.backendNodeId) return actionErr(NO_TARGET_INPUT);
  if (files.length === 0) {
    await answerWithNothing(guest, chooser);
    return attachVirtualFilesToBackendNode(guest, chooser, []);
  }
  try {
    return await attachFilesToBackendNode(guest, chooser, files);
  } catch (error) {
    return actionErr((error as Error).message);
  }
}

/** Ends a chooser for its page, in whatever process that frame is. Never rejects. */
export async function answerWithNothing(
  guest: WebContents,
  { backendNodeId }: Pick<ChooserInput, 'backendNodeId'>,
  sessionId = '',
): Promise<void> {
  if (!backendNodeId || guest.isDestroyed()) return;
  const nothing = { files: [], backendNodeId };
  const sessions = frameSessionsOf(guest);
  await sessions.send(sessionId, 'DOM.setFileInputFiles', nothing).catch(() => {});
}

/** Gives staged files to the input that the request names, without any chooser. */
export async function attachStagedFilesByDomPath(
  guest: WebContents,
  request: SetInputFilesRequest,
): Promise<UploadResult> {
  if (isGuestOnProtectedIdp(guest)) return idpBlockedErr;
  const { domPath } = request;
  if (!isValidDomPath(domPath)) {
    return actionErr('Invalid target DOM path for <input type="file">');
  }
  const files = stagedPathsOf(request);
  if (!Array.isArray(files)) return files;
  if (guest.isDestroyed() || !ensureGuestDebuggerAttached(guest.debugger)) {
    return actionErr('Guest debugger is unavailable for setInputFiles');
  }
  try {
    return await setFilesAtDomPath(guest, domPath, files);
  } catch (error) {
    return actionErr((error as Error).message);
  }
}
