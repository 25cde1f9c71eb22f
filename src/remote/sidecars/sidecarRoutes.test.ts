import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TunnelledServer } from '../connection/tunnelledServer.ts';
import { RemoteSidecarRoutes, sidecarRoutesOf } from './sidecarRoutes.ts';

const sidecar = (baseUrl: unknown, sidecarId = 'acme/Notes', webPort = 5173) => ({
  sidecarId,
  webPort,
  baseUrl,
});
const listing = (port: number) => ({
  status: 200,
  body: { sidecars: [sidecar(`http://localhost:${port}/`)] },
});

test('only a web server on the host’s own loopback is a sidecar', () => {
  const good = sidecar('http://localhost:9001/?token=a');
  assert.deepEqual([...sidecarRoutesOf({ sidecars: [null, good] })], [['acme--notes-5173', 9001]]);
  const addresses = ['http://a.example:1/', 'http://localhost:1/a', 'http://a@localhost:1/'];
  addresses.push('https://localhost:1/', 'http://localhost/', 'http://localhost:80/', 'nothing');
  const others = [
    sidecar(1),
    sidecar('http://localhost:1/', ''),
    sidecar('http://localhost:1/', 'a', 0),
  ];
  const sidecars = [...addresses.map((address) => sidecar(address)), ...others];
  assert.equal(sidecarRoutesOf({ sidecars }).size, 0);
  assert.equal(sidecarRoutesOf([good]).size, 0);
});

test('whoever asks while a list is made shares the next one, and a failed one changes nothing', async () => {
  const answers: PromiseWithResolvers<{ status: number; body?: unknown }>[] = [];
  const call = () => {
    answers.push(Promise.withResolvers());
    return answers.at(-1)!.promise;
  };
  const server = { call } as unknown as TunnelledServer;
  let current: TunnelledServer | undefined = server;
  const routes = new RemoteSidecarRoutes(() => current);
  const first = routes.refresh();
  await Promise.resolve();
  const [second, third, port] = [
    routes.refresh(),
    routes.refresh(),
    routes.port('acme--notes-5173'),
  ];
  answers[0]?.resolve(listing(1));
  assert.equal(await first, undefined);
  await Promise.resolve();
  answers[1]?.resolve(listing(2));
  assert.deepEqual(await Promise.all([second, third]), [undefined, undefined]);
  assert.equal(await port, 2);

  const refused = routes.refresh();
  await Promise.resolve();
  answers[2]?.resolve({ status: 500 });
  assert.equal(await refused, 'GetSidecars answered HTTP 500');
  current = undefined;
  assert.equal(await routes.refresh(), 'not connected');
  assert.equal(await routes.port('acme--notes-5173'), 2);
  assert.equal(answers.length, 3);
});
