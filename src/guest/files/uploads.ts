/** Gives an agent's files to the file inputs of a page, with or without an open chooser. */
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

/** A request that names staged files. The main process sets `allowedUploadsDir`, whatever the Hub page has sent. */
interface StagedUploadRequest extends StagedUploadOptions {
  files?: unknown;
  allowedUploadsDir?: unknown;
}

/** The Hub page's answer to a file chooser. Without any files the input is emptied. */
export interface GuestFileChooserDecision extends StagedUploadRequest {
  chooserId?: unknown;
  virtualFiles?: unknown;
}

export interface SetInputFilesRequest extends StagedUploadRequest {
  domPath?: unknown;
}

export interface OpenChooser extends ChooserInput {
  multiple: boolean;
  takesFolder: boolean;
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/** Describes staged files, so that the Hub page can show them before it attaches them. */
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

/**
 * Gives the chooser the chosen files. A refused decision leaves the chooser open; `consume` is called once it
 * isn't.
 */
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

/** Answers a chooser with no files. `sessionId` names the renderer process of its frame. Never rejects. */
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

/** Gives staged files to the input at `domPath`, without any chooser. */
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
