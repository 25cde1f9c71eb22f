/*
 * Plays one whole sign-in between a host and this computer. A command sent through the tunnel
 * makes the host's server ask for a sign-in, and the test then acts as the browser: it takes the
 * opened address and requests the callback itself. What the host recorded shows what reached it.
 * The application's `state` exists only in the opened address, so the callback can't be built
 * earlier.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { COMMAND_PATH, type ServerCommand } from '../../../standins/languageServer/script.ts';
import { restoreEnvironment } from '../../../test/environment.ts';
import { getFreeLoopbackPort } from '../../../test/freePort.ts';
import { startShell } from '../../../test/shell.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { AS_ROOT, SshHost } from '../../../test/sshHost.ts';
import { tunnelTransport } from '../../../test/tunnelTransport.ts';
import { until } from '../../../test/until.ts';
import { openTransport } from '../connection/transport.ts';

restoreEnvironment();
let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('a host signs its user in through the browser of this computer', AS_ROOT, async () => {
  await using host = await SshHost.start({ ownNetwork: true });
  const returns: string[] = [];
  await using client = new SshClient(host, {
    createTransport: (port) => openTransport('b', port),
    signInSuccessUrl: 'https://success.example/',
    onSignedIn: () => returns.push('signed in'),
  });
  const { socksPort, discovery } = await client.connection.connect();
  const port = await getFreeLoopbackPort();
  // The spaces in this `state` show below how it is encoded on its way back.
  const command: ServerCommand = { do: 'signIn', port, state: 'state of the host' };
  const address = `http://127.0.0.1:${discovery.httpPort}${COMMAND_PATH}`;
  const body = JSON.stringify(command);
  await tunnelTransport(socksPort).fetch(address, { method: 'POST', body });

  const { searchParams } = new URL(await until('the sign-in page', () => client.opened[0]));
  const state = searchParams.get('state');
  assert.equal(searchParams.get('redirect_uri'), `http://localhost:${port}/auth/callback`);
  const callback = `http://localhost:${port}/auth/callback?code=1&state=${state}`;
  // Followed automatically, the redirect would make the test request the success page instead of
  // seeing the `Location` header.
  const answer = await fetch(callback, { redirect: 'manual' });
  assert.equal(answer.headers.get('location'), 'https://success.example/');
  // The relay calls `onSignedIn` before it answers the browser, so the entry is there once `fetch`
  // has resolved.
  assert.deepEqual(returns, ['signed in']);
  const events = host.home.events().filter((each) => each.event === 'signedIn');
  // The host gets its own `state` back, with each space as `%20`, and never sees the
  // application's.
  const received = '/auth/callback?code=1&state=state%20of%20the%20host';
  assert.deepEqual(events, [{ event: 'signedIn', callback: received }]);
  // Each request has a connection of its own, like another browser.
  await until('the callback port to close', () =>
    fetch(callback).then(
      () => false,
      () => true,
    ),
  );
});
