/*
 * Carries out two kinds of downloads and reports both through a `DownloadItem`. For those of
 * pages, Chromium writes the file and its browser events lead to `#begun` and `#progressed`, with
 * redirects and headers taken from what `note` saw earlier. For those of the application, `fetch`
 * makes the request and writes the file itself. Both collect the data in one folder while `#place`
 * settles the target, and `#finish` moves the complete file there or deletes it.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createWriteStream, mkdirSync } from 'node:fs';
import { copyFile, mkdir, rename, rm } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { basename, dirname, extname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Protocol } from 'devtools-protocol';
import type { BrowserContext, Engine } from '../engine/engine.ts';
import { fromEntries, type Headers, valuesOf } from '../engine/headers.ts';
import type { PausedRequest } from '../engine/interceptor.ts';
import { showSaveDialog } from '../system/dialog.ts';
import { ClientRequest } from './clientRequest.ts';
import { type DownloadFacts, DownloadItem } from './downloadItem.ts';
import type { Traffic } from './traffic.ts';

type Begun = Protocol.Browser.DownloadWillBeginEvent;
type Progress = Protocol.Browser.DownloadProgressEvent;
type Content = Pick<DownloadFacts, 'mimeType' | 'disposition' | 'totalBytes'>;
type Trace = Content & Pick<DownloadFacts, 'urlChain'>;

/** Emits `will-download`. Returns false if the application refuses the download. */
type Announce = (item: DownloadItem, contents?: Electron.WebContents) => boolean;

/** Number of document requests that are remembered. Most don't become a download, and there is no event for that. */
const MAX_TRACES = 50;
/**
 * Read in both directions: from an extension to its type in `#begun`, and from a type to its
 * extension in `fileNameOf`.
 */
const TYPES: Record<string, string> = {
  csv: 'text/csv',
  gif: 'image/gif',
  html: 'text/html',
  jpg: 'image/jpeg',
  json: 'application/json',
  pdf: 'application/pdf',
  png: 'image/png',
  svg: 'image/svg+xml',
  txt: 'text/plain',
  zip: 'application/zip',
};

/** The downloads of a session: those that pages start, and those of `downloadURL`. */
export class Downloads {
  #engine: Engine;
  #context: BrowserContext;
  #announce: Announce;
  #folder: string;
  /** Document requests by the first part of their id, which stays the same for redirects. */
  #traces = new Map<string, Trace>();
  /**
   * Unfinished downloads of pages by Chromium's `guid`. The path is a promise, since the file may
   * be complete before the user has chosen a place.
   */
  #running = new Map<string, { item: DownloadItem; path: Promise<string | undefined> }>();

  constructor(engine: Engine, context: BrowserContext, announce: Announce) {
    this.#engine = engine;
    this.#context = context;
    this.#announce = announce;
    this.#folder = join(engine.userData, 'Chromium', 'Downloading');
    mkdirSync(this.#folder, { recursive: true });
    const { browser } = engine;
    browser.on('Browser.downloadWillBegin', (event) => this.#begun(event));
    browser.on('Browser.downloadProgress', (event) => void this.#progressed(event));
    // `allowAndName` names each file after its `guid`, so equal file names don't collide. Without
    // `eventsEnabled` Chromium wouldn't send the two events above.
    browser.post('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      browserContextId: context.id,
      downloadPath: this.#folder,
      eventsEnabled: true,
    });
  }

  /** Remembers what Chromium's event of a download lacks: the redirects and the response's headers. */
  note({ event }: PausedRequest): void {
    const { requestId, resourceType, request, responseStatusCode, responseHeaders = [] } = event;
    if (resourceType !== 'Document') return;
    // The ids `7.0` and `7.1` both give `7`, so a redirect continues the trace of its first
    // request.
    const [job = ''] = requestId.split('.');
    const trace = this.#traces.get(job) ?? { urlChain: [], ...describeContent({}) };
    this.#traces.set(job, trace);
    // The same request may be noted again with its response, so an address is added only if it
    // differs from the last.
    if (trace.urlChain.at(-1) !== request.url) trace.urlChain.push(request.url);
    if (responseStatusCode) Object.assign(trace, describeContent(fromEntries(responseHeaders)));
    // A download ends its navigation without a document. That isn't a reason to load it again.
    if (/^attachment/i.test(trace.disposition)) {
      this.#engine.interceptor.frames.get(event.frameId)?.takeAcceptedCertificate(request.url);
    }
    // A map keeps the order of insertion, so the first key is the oldest. The 51st trace pushes it
    // out.
    const [oldest = ''] = this.#traces.keys();
    if (this.#traces.size > MAX_TRACES) this.#traces.delete(oldest);
  }

  /** Downloads an address for the application, with the session's cookies and without a page. */
  async fetch(
    traffic: Traffic,
    url: string,
    headers: Record<string, string> = {},
    contents?: Electron.WebContents,
  ): Promise<void> {
    const request = new ClientRequest({ url, headers, credentials: 'include' }, traffic);
    const urlChain = [url];
    request.on('redirect', (_status, _method, next: string) => urlChain.push(next));
    // An `error` without a listener would be thrown. The failure itself is handled below, where a
    // missing response stands for it.
    request.on('error', () => {});
    request.end();
    const answered = once(request, 'response') as Promise<[IncomingMessage]>;
    const [response] = await answered.catch(() => []);
    const content = describeContent((response?.headers ?? {}) as Headers);
    const filename = fileNameOf(urlChain.at(-1) ?? '', content);
    const item = new DownloadItem({ urlChain, filename, ...content }, () => request.abort());
    // Not awaited, so that the data flows while the user chooses. `#place` still announces the
    // item before it returns here, so the application can listen before the interruption or end
    // below.
    const path = this.#place(item, contents?.isDestroyed() ? undefined : contents);
    if (!response) return DownloadItem.interrupt(item);
    // The body of an error response isn't saved, and the item is over at once instead of staying
    // resumable.
    if ((response.statusCode ?? 0) >= 400) {
      request.abort();
      return DownloadItem.finish(item, 'interrupted');
    }
    const file = join(this.#folder, randomUUID());
    let received = 0;
    // Added in the same turn as `pipeline`, so neither misses a chunk.
    response.on('data', (chunk: Buffer) => {
      received += chunk.length;
      DownloadItem.progress(item, received);
    });
    try {
      await pipeline(response, createWriteStream(file));
      await this.#finish(item, file, await path);
    } catch {
      // After a cancellation only the deletion has an effect, since `interrupt` ignores an item
      // that isn't progressing.
      await rm(file, { force: true });
      DownloadItem.interrupt(item);
    }
  }

  #begun({ frameId, guid, url, suggestedFilename }: Begun): void {
    const { interceptor } = this.#engine;
    // The events concern the whole browser, so those of other contexts are skipped.
    if (interceptor.contextOfFrame(frameId) !== this.#context) return;
    // The newest trace wins if several requests ended at the same address.
    const trace = [...this.#traces.values()].findLast(({ urlChain }) => urlChain.at(-1) === url);
    const extension = extname(suggestedFilename).slice(1).toLowerCase();
    // `||` also skips an empty type. The extension `.PDF` then becomes `pdf` and gives
    // `application/pdf`.
    const mimeType = trace?.mimeType || TYPES[extension] || 'application/octet-stream';
    const facts = trace ?? { urlChain: [url], ...describeContent({}) };
    const cancel = { guid, browserContextId: this.#context.id };
    const item = new DownloadItem({ ...facts, mimeType, filename: suggestedFilename }, () =>
      this.#engine.browser.post('Browser.cancelDownload', cancel),
    );
    // Added before the application is asked, as it may cancel at once.
    const running = { item, path: Promise.resolve<string | undefined>(undefined) };
    this.#running.set(guid, running);
    running.path = this.#place(item, interceptor.frames.get(frameId)?.contents);
  }

  async #progressed(event: Progress): Promise<void> {
    const { guid, state, receivedBytes, totalBytes, filePath = '' } = event;
    const running = this.#running.get(guid);
    if (!running) return;
    const { item, path } = running;
    if (state === 'inProgress') return DownloadItem.progress(item, receivedBytes, totalBytes);
    // Removed before waiting for the path, so a repeated final event finds nothing.
    this.#running.delete(guid);
    if (state === 'completed') await this.#finish(item, filePath, await path);
    // If it was cancelled, this does nothing.
    else DownloadItem.interrupt(item);
  }

  /** Asks the application, and then the user if needed, where to save the file. */
  async #place(item: DownloadItem, contents?: Electron.WebContents): Promise<string | undefined> {
    if (!this.#announce(item, contents)) item.cancel();
    // Covers a refusal as well as an application that cancels the item itself while it is
    // announced.
    if (item.getState() !== 'progressing') return undefined;
    if (item.getSavePath()) return item.getSavePath();
    const { filePath } = await showSaveDialog({ defaultPath: item.getFilename() });
    if (filePath) item.setSavePath(filePath);
    else item.cancel();
    return filePath;
  }

  /** Moves the file to its place, once it is complete. */
  async #finish(item: DownloadItem, file: string, path: string | undefined): Promise<void> {
    if (!path || item.getState() !== 'progressing') return rm(file, { force: true });
    try {
      await mkdir(dirname(path), { recursive: true });
      await rename(file, path).catch(async () => {
        // `rename` fails if the folder is on another disk.
        await copyFile(file, path);
        await rm(file, { force: true });
      });
      // Comes after the move, so listeners of `done` find the file in its place.
      DownloadItem.finish(item, 'completed');
    } catch {
      DownloadItem.interrupt(item);
    }
  }
}

/**
 * Takes the first value of each header. `Text/HTML; charset=utf-8` becomes `text/html`, and a
 * missing or unreadable length becomes 0, which a later progress event can fill in.
 */
function describeContent(headers: Headers): Content {
  const [type = ''] = valuesOf(headers, 'content-type');
  const [disposition = ''] = valuesOf(headers, 'content-disposition');
  const [length = 0] = valuesOf(headers, 'content-length');
  const [mimeType = ''] = type.toLowerCase().split(';');
  return { mimeType: mimeType.trim(), disposition, totalBytes: Number(length) || 0 };
}

function fileNameOf(url: string, { disposition, mimeType }: Content): string {
  const [, encoded] = /filename\*=[\w-]+'[^']*'([^;]+)/i.exec(disposition) ?? [];
  const [, quoted, plain] = /filename=(?:"([^"]*)"|([^;]+))/i.exec(disposition) ?? [];
  const given = encoded ?? quoted ?? plain ?? URL.parse(url)?.pathname ?? '';
  // Only the last part of a path remains, also with backslashes: `a\b.txt` becomes `b.txt`. An
  // address with the bare path `/` gives `download`, which the type `text/html` completes to
  // `download.html`.
  const name = basename(decode(given).replaceAll('\\', '/').trim()) || 'download';
  if (extname(name)) return name;
  const extension = Object.keys(TYPES).find((key) => TYPES[key] === mimeType);
  return extension ? `${name}.${extension}` : name;
}

/**
 * A stray percent sign, as in `50%.txt`, makes the decoding throw. Such a name is kept as it is.
 */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
