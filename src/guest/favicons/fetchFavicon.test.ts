/*
 * Fetches icons through real sessions from a local server whose answer depends on the first part
 * of the path: an icon, a redirect, a cookie or a body that is too long. The shell and the server
 * must both run before the first test, as addresses contain the server's port. The server notes
 * each request in `asked`, which tests empty before they check what was requested. Tests that
 * depend on cookies or a proxy use sessions of their own.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { crc32, deflateSync } from 'node:zlib';
import { createCanvas } from '@napi-rs/canvas';
import { nativeImage, session } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { fetchFaviconCandidateInMain } from './fetchFavicon.ts';

/**
 * A body of exactly this size is still accepted, as `heaviest` shows. `declared` announces one
 * byte more and is refused.
 */
const LIMIT = 256 * 1024;
const SVG = '<svg xmlns="http://www.w3.org/2000/svg"></svg>';

/** Random pixels don't compress. */
function noisyIcon(side: number, type: 'image/png' | 'image/jpeg' = 'image/png'): Buffer {
  const canvas = createCanvas(side, side);
  const context = canvas.getContext('2d');
  const pixels = context.createImageData(side, side);
  crypto.getRandomValues(pixels.data);
  context.putImageData(pixels, 0, 0);
  return type === 'image/png' ? canvas.toBuffer(type) : canvas.toBuffer(type, 90);
}

/** A small file whose picture takes a quarter of a gigabyte when it is decoded. */
function vastIcon(): Buffer {
  const side = 8192;
  // A PNG section is the length of its data, its type, the data and a checksum. The checksum
  // covers the type as well, the length only the data.
  const section = (type: string, data: Buffer) => {
    const named = Buffer.concat([Buffer.from(type), data]);
    const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    check.writeUInt32BE(crc32(named));
    return Buffer.concat([length, named, check]);
  };
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0]);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  // Each row takes a filter byte and one bit for each pixel, 1025 bytes. All 8192 rows are zeros
  // and compress to very little, while at four bytes a pixel the picture needs 268,435,456 bytes.
  const pixels = deflateSync(Buffer.alloc(side * (side / 8 + 1)));
  const start = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  return Buffer.concat([
    start,
    section('IHDR', header),
    section('IDAT', pixels),
    section('IEND', Buffer.alloc(0)),
  ]);
}

const small = noisyIcon(16);
const large = noisyIcon(64);
/**
 * The zeros alone are as long as the result, and `concat` cuts off what is too much.
 */
const padded = (bytes: Buffer | string, length: number) =>
  Buffer.concat([Buffer.from(bytes), Buffer.alloc(length)], length);

/** The MIME type and body that the server sends for each path. */
const icons: Record<string, [type: string, body: Buffer]> = {
  small: ['image/png; charset=binary', small],
  large: ['image/png', large],
  photo: ['image/jpeg', noisyIcon(128, 'image/jpeg')],
  full: ['image/x-icon', padded('', 8192)],
  untold: ['text/plain', padded('\0\0\u0001\0', 100)],
  webp: ['', padded('RIFF1234WEBP', 100)],
  drawn: ['text/xml', Buffer.from(`\n ${SVG}`)],
  heavy: ['image/svg+xml', padded(SVG, 8193)],
  heaviest: ['image/svg+xml', padded(SVG, LIMIT)],
  broken: ['image/png', padded('no picture', 9000)],
  vast: ['image/png', vastIcon()],
  page: ['text/html', Buffer.from('<html></html>')],
};

const asked: string[] = [];
/**
 * Counts closed connections of the two answers that the server never ends itself.
 */
let closedEarly = 0;

const answer: RequestListener = ({ url = '', headers }, response) => {
  // `/icon/small` gives the kind `icon` and the name `small`.
  const [, kind, name = ''] = url.split('/');
  asked.push(url);
  if (kind === 'icon') {
    // An unknown name, such as `empty`, gets no type and no body.
    const [type, body] = icons[name] ?? ['', Buffer.alloc(0)];
    response.setHeader('content-type', type).end(body);
  } else if (kind === 'after') {
    // `/after/4` takes five redirects to reach the icon: to 3, 2, 1, 0 and then `/icon/small`.
    const rest = Number(name);
    const location = rest > 0 ? `/after/${rest - 1}` : '/icon/small';
    response.writeHead(302, { location }).end();
  } else if (kind === 'to') {
    // The target is encoded in the path, since its own slashes would otherwise be split above.
    response.writeHead(302, { location: decodeURIComponent(name) }).end();
  } else if (kind === 'declared') {
    response.writeHead(200, { 'content-type': 'image/png', 'content-length': LIMIT + 1 });
    // The answer is left open after a few bytes, so a client that waited for the announced length
    // would hang.
    response.write(small);
    response.on('close', () => closedEarly++);
  } else if (kind === 'endless') {
    response.writeHead(200, { 'content-type': 'image/svg+xml' });
    // No length is announced, so the client has to count. Four pieces of 64 KiB reach the limit
    // and the fifth exceeds it.
    const timer = setInterval(() => response.write(padded(SVG, 64 * 1024)), 1);
    response.on('close', () => {
      clearInterval(timer);
      closedEarly++;
    });
  } else if (kind === 'sign-in') {
    response.setHeader('set-cookie', name).end();
  } else if (kind === 'signed-in' && headers.cookie === 'user=1') {
    response.setHeader('content-type', 'image/png').end(small);
  } else {
    // The body is a valid icon even here, so a result of undefined shows that the status was
    // heeded.
    response.writeHead(404, { 'content-type': 'image/png' }).end(small);
  }
};
const server = createServer(answer);
let stop: () => Promise<void>;
let port: number;

before(async () => {
  ({ stop } = await startShell());
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  ({ port } = server.address() as AddressInfo);
});
after(async () => {
  // `close` alone would wait for connections that are still open.
  server.close().closeAllConnections();
  await stop();
});

const at = (path: string, host = 'a.test') => `http://${host}:${port}/${path}`;
/**
 * The last argument is the origin of the page that wants the icon, hence without the slash at the
 * end.
 */
const get = (path: string, partition = 'icons') =>
  fetchFaviconCandidateInMain(session.fromPartition(partition), at(path), at('').slice(0, -1));
const inline = (mime: string, bytes: Buffer) => `data:${mime};base64,${bytes.toString('base64')}`;

test('an icon becomes a data URL and an address that the Hub page may load', async () => {
  const cases: [name: string, dataUrl: string | undefined, servedAs: string | undefined][] = [
    ['small', inline('image/png', small), 'image/png'],
    ['full', inline('image/x-icon', padded('', 8192)), 'image/x-icon'],
    ['untold', inline('image/x-icon', icons.untold![1]), 'image/x-icon'],
    ['webp', inline('image/webp', icons.webp![1]), 'image/webp'],
    ['drawn', inline('image/svg+xml', icons.drawn![1]), 'image/svg+xml'],
    ['heavy', undefined, 'image/svg+xml'],
    ['heaviest', undefined, 'image/svg+xml'],
    ['broken', undefined, 'image/png'],
    ['vast', undefined, 'image/png'],
    ['page', undefined, undefined],
    ['empty', undefined, undefined],
  ];
  // An icon may lack a data URL and still be served by address: `heavy` is one byte over 8192, and
  // `broken` and `vast` yield no picture. The bytes to serve are those that the server sent.
  for (const [name, dataUrl, servedAs] of cases) {
    const found = await get(`icon/${name}`);
    assert.equal(found?.dataUrl, dataUrl, name);
    assert.equal(found?.servable?.mime, servedAs, name);
    if (servedAs) assert.deepEqual(found?.servable?.bytes, icons[name]?.[1]);
  }
  // These are too large to be taken unchanged, so their data URLs hold a picture scaled down to 32
  // by 32.
  for (const name of ['large', 'photo']) {
    const { dataUrl = '' } = (await get(`icon/${name}`)) ?? {};
    const scaled = nativeImage.createFromBuffer(Buffer.from(dataUrl.split(',')[1] ?? '', 'base64'));
    assert.deepEqual(scaled.getSize(), { width: 32, height: 32 }, name);
  }
});

test('an icon is fetched once for each session, with the session’s cookies', async () => {
  await session.fromPartition('others').fetch(at('sign-in/user=1'));
  asked.length = 0;
  assert.equal(await get('signed-in/1'), undefined);
  const found = await get('signed-in/1', 'others');
  assert.ok(found?.dataUrl);
  // The space at the end doesn't make it another address. The very same object comes back, without
  // a request.
  assert.equal(await get('signed-in/1 ', 'others'), found);
  // One request for each of the two sessions, and none for the repeated call.
  assert.deepEqual(asked, ['/signed-in/1', '/signed-in/1']);
});

test('an icon’s request carries no cookies to other sites than the page’s own', async () => {
  const signedIn = session.fromPartition('victim');
  await signedIn.fetch(at('sign-in/user=1', 'bank.test'));
  const page = at('').slice(0, -1);
  const bank = at('signed-in/transfer', 'bank.test');
  // The bank is asked directly and by a redirect from the page's own site. With the cookie either
  // would yield an icon, so undefined shows that it wasn't sent.
  for (const url of [bank, at(`to/${encodeURIComponent(bank)}`)]) {
    assert.equal(await fetchFaviconCandidateInMain(signedIn, url, page), undefined, url);
  }
  // The bank's own page does get the icon, so the cookie was there all along.
  assert.ok(await fetchFaviconCandidateInMain(signedIn, bank, new URL(bank).origin));
});

test('a page from a private network gets its own icon, but none from other hosts there', async () => {
  const near = session.fromPartition('near');
  server.on('connect', (_request, tunnel) => {
    tunnel.write('HTTP/1.1 200 OK\r\n\r\n');
    server.emit('connection', tunnel);
  });
  await near.setProxy({ proxyRules: `http://127.0.0.1:${port}` });
  const fetch = (host: string) =>
    fetchFaviconCandidateInMain(near, `http://${host}/icon/small`, 'http://10.0.0.1');
  assert.ok(await fetch('10.0.0.1'));
  asked.length = 0;
  assert.equal(await fetch('10.0.0.2'), undefined);
  // The other host is refused before any request leaves, not merely after its answer.
  assert.deepEqual(asked, []);
});

test('an icon’s request follows five redirects, and none to an address that the page may not load', async () => {
  assert.ok((await get('after/4'))?.dataUrl);
  const to = (target: string) => get(`to/${encodeURIComponent(target)}`);
  // A redirect to another public host is allowed, so the refusals below are due to their targets.
  assert.ok(await to(at('icon/small', 'b.test')));
  asked.length = 0;
  for (const target of [at('icon/small', 'localhost'), 'http://169.254.169.254/', 'data:,x']) {
    assert.equal(await to(target), undefined, target);
  }
  // The `localhost` target is this very server, so a followed redirect would have left its path
  // here.
  assert.equal(asked.includes('/icon/small'), false);
  assert.equal(await get('after/5'), undefined);
});

test('a huge icon is not read to its end', async () => {
  assert.equal(await get('declared/1'), undefined);
  assert.equal(await get('endless/1'), undefined);
  // The server may notice a closed connection only after the client has its result.
  await until('the closed connections', () => closedEarly >= 2);
});

test('an icon that is a small data URL is taken as it is', async () => {
  const start = 'data:image/png;base64,';
  const cases: [url: string, isTaken: boolean][] = [
    [`${start}${'A'.repeat(10_987 - start.length)}`, true],
    [`${start}${'A'.repeat(10_988 - start.length)}`, false],
    ['data:text/html,x', false],
    ['', false],
  ];
  // The length limit is for the whole address with its start: 10,987 characters pass and one more
  // doesn't. The space put in front here is dropped and isn't in the result.
  for (const [url, isTaken] of cases) {
    const found = await fetchFaviconCandidateInMain(session.defaultSession, ` ${url}`, at(''));
    assert.deepEqual(found, isTaken ? { dataUrl: url } : undefined);
  }
});
