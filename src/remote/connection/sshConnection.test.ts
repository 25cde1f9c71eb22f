/*
 * Connects `SshConnection` to a test host and checks what lasts beyond one connection and what
 * doesn't. The first test passes one server through three clients in turn: one connects and
 * leaves, one attaches and stops the server, and one finds it stopped. Their order matters, as
 * each relies on the state that the one before left on the host. The second test covers installing
 * by upload.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { standinEnvironment } from '../../../standins/languageServer/environment.ts';
import { remoteServerProgram } from '../../../standins/remoteServer/program.ts';
import { restoreEnvironment } from '../../../test/environment.ts';
import { ON_LINUX } from '../../../test/remoteHome.ts';
import { SshClient } from '../../../test/sshClient.ts';
import { AS_ROOT, SshHost } from '../../../test/sshHost.ts';
import { tunnelTransport } from '../../../test/tunnelTransport.ts';
import { certFingerprint256 } from '../../util/lsTrust.ts';

restoreEnvironment();

test(
  "a host's server outlives its connection, and stops when the user stops it",
  AS_ROOT,
  async () => {
    // Without a network of its own, the host would share this computer's loopback, and the direct
    // `fetch` below could succeed.
    await using host = await SshHost.start({ ownNetwork: true, script: { conversations: 3 } });
    await using first = new SshClient(host);
    const { socksPort, discovery, ...session } = await first.connection.connect();
    const { VMR_LS_PINNED_CERT_PATH: certificate = '' } = standinEnvironment();
    assert.deepEqual(session, {
      url: `https://127.0.0.1:${discovery.httpsPort}/`,
      expectedVersion: '2.0',
      certificate: certFingerprint256(readFileSync(certificate, 'utf8')),
    });
    assert.deepEqual(await first.connection.remoteActivity(), { trajectories: 3, terminals: 0 });
    assert.equal(await first.connection.isResponsive(5000), true);

    // The server's port exists only on the host.
    const page = `http://127.0.0.1:${discovery.httpPort}/`;
    assert.equal((await tunnelTransport(socksPort).fetch(page)).status, 200);
    await assert.rejects(fetch(page));

    // Without the `ui-bootstrap` feature the result is undefined, which becomes '' and fails the
    // pattern.
    assert.match((await first.connection.mintUiBootstrapToken()) ?? '', /^[\w-]{16,}$/);
    await first.connection.dispose();
    assert.deepEqual(await first.leftovers(), []);

    await using second = new SshClient(host, { attachOnly: true });
    const again = await second.connection.connect();
    // An equal pid proves that the client attached to the running server and started no new one.
    assert.equal(again.discovery.pid, discovery.pid);
    // Listen before stopping: the event can fire before `stopRemoteServer` resolves, and a later
    // `once` would then wait forever.
    const dropped = once(second.connection, 'disconnected');
    await second.connection.stopRemoteServer();
    assert.equal((await dropped)[0].code, 'LS_STOPPED');
    assert.equal(second.connection.state, 'closed');

    await using third = new SshClient(host, { attachOnly: true });
    await assert.rejects(third.connection.connect(), {
      code: 'LS_STOPPED',
      reportedByRemote: true,
    });
  },
);

test("a host that can't download the server gets it uploaded", ON_LINUX, async () => {
  await using host = await SshHost.start();
  // Both architectures get an address that refuses connections, so the host's own download fails
  // whichever it picks.
  const build = { url: 'https://127.0.0.1:1/language_server' };
  await using client = new SshClient(host, {
    server: { artifacts: { version: '2.0', x64: build, arm64: build } },
    fetch: async () => new Response(readFileSync(remoteServerProgram())),
  });
  await client.connection.connect();
  assert.ok(client.statuses.includes('Installed the Quorvane server on box.'));
});
