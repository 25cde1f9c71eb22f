import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';

/** Stand-in for the update service. All channels offer the same build. */
export class UpdateFeed {
  /** All requests so far. */
  readonly requests: { path: string; headers: IncomingHttpHeaders }[] = [];
  #server: Server;
  #files = new Map<string, string | Buffer>();

  private constructor() {
    this.#server = createServer(({ url = '', headers }, response) => {
      const path = url.replace(/\?.*/, '');
      this.requests.push({ path, headers });
      const file = this.#files.get(path.replace(/^\/latest-.*\.yml$/, '/channel'));
      if (file === undefined) response.writeHead(404).end();
      else response.end(file);
    });
  }

  static async start(): Promise<UpdateFeed> {
    const feed = new UpdateFeed();
    await once(feed.#server.listen(0, '127.0.0.1'), 'listening');
    return feed;
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/`;
  }

  /** Offers this build as the newest one. */
  offer(version: string, build: Buffer): void {
    const url = `Quorvane-${version}.AppImage`;
    const sha512 = createHash('sha512').update(build).digest('base64');
    const files = [{ url, sha512, size: build.length }];
    const releaseDate = new Date().toISOString();
    // The channel's file is YAML, of which JSON is a subset.
    this.#files.set('/channel', JSON.stringify({ version, files, path: url, sha512, releaseDate }));
    this.#files.set(`/${url}`, build);
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }
}
