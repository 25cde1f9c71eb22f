/** A failed upload. The agent's model reads its text, so each says what to do instead. */
export interface UploadRefusal {
  ok: false;
  errorCode: 'SCRIPT_ERROR' | 'ACTION_FAILED' | 'NAVIGATION_NEEDS_PERMISSION';
  error: string;
}
export type UploadResult = { ok: true } | UploadRefusal;

/** For a request that is wrong in itself. */
export const scriptErr = (error: string): UploadRefusal => ({
  ok: false,
  errorCode: 'SCRIPT_ERROR',
  error,
});
/** For a request that the page couldn't carry out. */
export const actionErr = (error: string): UploadRefusal => ({
  ok: false,
  errorCode: 'ACTION_FAILED',
  error,
});
/** An input with `webkitdirectory` silently ignores files from the disk: it wants their folder. */
export const FOLDER_INPUT_REFUSAL =
  'element takes a folder, which can’t be given staged files: open its file chooser and answer with virtualFiles instead';
export const idpBlockedErr: UploadRefusal = {
  ok: false,
  errorCode: 'NAVIGATION_NEEDS_PERMISSION',
  error:
    'File upload is blocked on protected authentication pages. Ask the user to complete sign-in directly in the browser pane.',
};
