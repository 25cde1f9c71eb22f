import assert from 'node:assert/strict';
import { syncBuiltinESMExports } from 'node:module';
import { test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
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

test("only web servers on the host's own loopback are listed", () => {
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

test('calls during a list share the next one, and a failed list changes nothing', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.timers.reset();
    syncBuiltinESMExports();
  });
  const answers: PromiseWithResolvers<{ status: number; body?: unknown }>[] = [];
  const call = () => {
    answers.push(Promise.withResolvers());
    return answers.at(-1)!.promise;
  };
  /** Answers the next call for the list, which begins no sooner than half a second after the last one. */
  const answer = async (index: number, given: { status: number; body?: unknown }) => {
    t.mock.timers.tick(499);
    await turn();
    assert.equal(answers.length, index);
    t.mock.timers.tick(1);
    await turn();
    answers[index]?.resolve(given);
  };
  const server = { call } as unknown as TunnelledServer;
  let current: TunnelledServer | undefined = server;
  const routes = new RemoteSidecarRoutes(() => current);
  const first = routes.refresh();
  await turn();
  answers[0]?.resolve(listing(1));
  const sharing = [routes.refresh(), routes.refresh()];
  const port = routes.port('acme--notes-5173');
  assert.equal(await first, undefined);
  await answer(1, listing(2));
  assert.deepEqual(await Promise.all(sharing), [undefined, undefined]);
  assert.equal(await port, 2);

  // A page can request any number of unknown sidecars.
  const unknown = Array.from({ length: 100 }, (_, index) => routes.port(`unknown-${index}`));
  await answer(2, { status: 500 });
  assert.deepEqual(new Set(await Promise.all(unknown)), new Set([undefined]));
  current = undefined;
  const unconnected = routes.refresh();
  t.mock.timers.tick(500);
  assert.equal(await unconnected, 'not connected');
  assert.equal(await routes.port('acme--notes-5173'), 2);
  assert.equal(answers.length, 3);
});
