import { createWriteStream } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';

/** The first request and those for its redirects. */
const MAX_REQUESTS = 5;
const IDLE_TIMEOUT_MS = 60_000;

/** Downloads a file. If that fails, no part of it stays on the disk. */
export async function downloadFile(address: string, destination: string): Promise<void> {
  const body = await request(new URL(address), MAX_REQUESTS);
  try {
    await mkdir(dirname(destination), { recursive: true });
    await pipeline(body, createWriteStream(destination));
  } catch (error) {
    await rm(destination, { force: true }).catch(() => {});
    throw error;
  }
}

async function request(url: URL, requestsLeft: number): Promise<IncomingMessage> {
  if (requestsLeft === 0) throw new Error('Too many redirects');
  const response = await get(url);
  const { statusCode = 0, statusMessage, headers } = response;
  if (statusCode < 300) return response;
  // An unread body would keep the connection open.
  response.resume();
  if (statusCode >= 400 || !headers.location) {
    throw new Error(`HTTP ${statusCode}: ${statusMessage}`);
  }
  const target = new URL(headers.location, url);
  if (url.protocol === 'https:' && target.protocol !== 'https:') {
    // The downloaded file is run, so it must come over TLS to the end.
    throw new Error(`Refused a redirect from TLS to ${target.protocol}`);
  }
  return request(target, requestsLeft - 1);
}

function get(url: URL): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const client = url.protocol === 'https:' ? https : http;
    const request = client.get(url, { timeout: IDLE_TIMEOUT_MS }, resolve);
    request.on('error', reject);
    request.on('timeout', () => request.destroy(new Error('The transfer has stalled')));
  });
}
