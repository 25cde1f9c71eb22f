import { fork } from 'node:child_process';
import { once } from 'node:events';
import { createClient } from '@connectrpc/connect';
import { createConnectTransport } from '@connectrpc/connect-node';
import { cleanUp, payload, result, serve, viewer } from '../../test/actuator.ts';
import { ActuatorClient } from './client.ts';
import type { RequestContext } from './contract.ts';
import { csrfInterceptor, nodeTransportFactory } from './nodeTransport.ts';
import { ActuatorService } from './proto/gen/actuator_pb.js';

const SMALL_ANSWERS = 5000;
const LARGE_ANSWERS = 7;

/** How fast requests are answered, and what large answers cost beside bare calls of the service. */
export async function bench(): Promise<void> {
  try {
    const perSecond = await answerSmall();
    console.log(`actuator: ${perSecond.toFixed(0)} requests a second with small answers`);
    for (const mib of [8, 24]) {
      console.log(`actuator: an answer of ${mib} MiB: ${await answerLarge('client', mib)}`);
      console.log(`actuator: a bare call with ${mib} MiB: ${await answerLarge('bare', mib)}`);
    }
  } finally {
    await cleanUp();
  }
}

/** Runs a client in a process of its own: peak memory is known for a whole process only. */
async function start(kind: 'client' | 'bare', mib: number) {
  const { ls, port, certificate } = await serve();
  const env = { ...process.env, PORT: String(port), CERTIFICATE: certificate.cert };
  const client = fork(import.meta.filename, [kind, String(mib)], { env });
  const { session } = await ls.next('subscribe');
  return { ls, client, session };
}

async function answerSmall(): Promise<number> {
  const { ls, client, session } = await start('client', 0);
  const { promise: all, resolve } = Promise.withResolvers<void>();
  let answers = 0;
  ls.onCall = () => {
    if (++answers === SMALL_ANSWERS) resolve();
  };
  const startedAt = performance.now();
  for (let i = 0; i < SMALL_ANSWERS; i++) session.request({ requestId: `r${i}`, payload });
  await all;
  client.kill();
  return (SMALL_ANSWERS / (performance.now() - startedAt)) * 1000;
}

async function answerLarge(kind: 'client' | 'bare', mib: number): Promise<string> {
  const { ls, client, session } = await start(kind, mib);
  const times: number[] = [];
  let cost = { ms: 0, peakMib: 0 };
  for (let i = 0; i < LARGE_ANSWERS; i++) {
    session.request({ requestId: `r${i}`, payload });
    [cost] = await once(client, 'message');
    times.push(cost.ms);
    ls.journal.length = 0;
  }
  client.kill();
  const median = times.sort((a, b) => a - b)[LARGE_ANSWERS >> 1]!;
  return `${median.toFixed(0)} ms, ${cost.peakMib.toFixed(0)} MiB more memory at the peak`;
}

/** The client's side: answers each request with so many MiB, and tells what that took. */
async function serveRequests(kind: string, mib: number): Promise<void> {
  const { PORT, CERTIFICATE = '' } = process.env;
  const getCsrfToken = () => 'admin-token';
  const shot = { name: 'shot', mimeType: 'image/png', widthPx: 1, heightPx: 1 };
  const blobs = mib > 0 ? [{ ...shot, data: new Uint8Array(mib * 2 ** 20).fill(1) }] : [];
  const memoryBefore = process.resourceUsage().maxRSS;
  const answer = async (send: () => Promise<unknown>) => {
    const start = performance.now();
    await send();
    const ms = performance.now() - start;
    if (mib === 0) return;
    process.send?.({ ms, peakMib: (process.resourceUsage().maxRSS - memoryBefore) / 1024 });
  };

  if (kind === 'client') {
    const client = new ActuatorClient({
      clientName: 'bench',
      clientVersion: '1',
      transportFactory: nodeTransportFactory({
        getPort: () => Number(PORT),
        getCsrfToken,
        pinnedCertsPem: [CERTIFICATE],
      }),
    });
    const onRequest = (_: unknown, context: RequestContext) =>
      answer(() => context.fulfill(result(''), blobs));
    client.register(viewer({ onRequest }).handler);
    client.start();
    return;
  }
  const service = createClient(
    ActuatorService,
    createConnectTransport({
      httpVersion: '2',
      baseUrl: `https://127.0.0.1:${PORT}`,
      nodeOptions: { ca: CERTIFICATE },
      interceptors: [csrfInterceptor(getCsrfToken)],
    }),
  );
  let sessionToken = '';
  for await (const { message } of service.subscribe({})) {
    if (message.case === 'ack') ({ sessionToken } = message.value);
    if (message.case === 'request') await answer(() => service.fulfill({ sessionToken, blobs }));
  }
}

if (import.meta.main) await serveRequests(process.argv[2] ?? '', Number(process.argv[3]));
