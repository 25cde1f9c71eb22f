/*
 * Pipes an HTTP response through gzip into a writable stream and tells which side failed first.
 * Listeners on the two ends compete to set one variable, and the catch block reads it to choose
 * the error that the caller gets.
 */
import { Readable, type Writable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { constants, createGzip } from 'node:zlib';
import { errorMessage } from '../errors/remoteError.ts';
import { discardBody } from './answers.ts';

export type Fetch = (url: string, init?: RequestInit) => Promise<Response>;

/** The host stopped reading the upload. ssh's exit tells why. */
export class UploadStopped extends Error {}

/** Streams the download of the server's program into ssh's input, compressed, and then ends the input. */
export async function uploadServer(
  url: string | undefined,
  input: Writable,
  { fetch, signal }: { fetch: Fetch; signal: AbortSignal },
): Promise<void> {
  let failedFirst: 'download' | 'upload' | undefined;
  const noteUpload = () => {
    failedFirst ??= 'upload';
  };
  // A close counts like an error, as the input can close without one. Only the first event is
  // kept: after a failure `pipeline` destroys the other streams, and their events say nothing
  // about the cause.
  input.once('error', noteUpload).once('close', noteUpload);
  try {
    if (!url) throw new Error('no download URL');
    const response = await fetch(url, { signal, redirect: 'error' });
    if (!response.ok || !response.body) {
      discardBody(response);
      throw new Error(`HTTP ${response.status}`);
    }
    const body = Readable.fromWeb(response.body as ReadableStream);
    body.once('error', () => {
      failedFirst ??= 'download';
    });
    await pipeline(body, createGzip({ level: constants.Z_BEST_SPEED }), input, { signal });
  } catch (error) {
    if (failedFirst === 'upload') throw new UploadStopped(errorMessage(error));
    throw error;
  }
}
