import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, test } from 'node:test';
import { anyUnpack } from '@bufbuild/protobuf/wkt';
import { DesktopPrograms } from '../../standins/desktop/program.ts';
import { cleanUp, serve } from '../../test/actuator.ts';
import { action, agents, seen } from '../../test/computer.ts';
import { ActuatorStatus } from '../actuator/proto/gen/actuator_pb.js';
import { ComputerViewerHelloSchema } from '../actuator/proto/gen/computer_viewer_pb.js';

afterEach(cleanUp);

/**
 * Preloaded with `--import`, so `process.platform` is already changed when headless.ts checks it.
 */
const ON_MAC = `data:text/javascript,Object.defineProperty(process,'platform',{value:'darwin'})`;

function run(env: Record<string, string>, platform = [ON_MAC]): ChildProcess {
  const args = [...platform.flatMap((url) => ['--import', url]), 'src/desktopHost/headless.ts'];
  // `env` is the child's whole environment, so variables of the test process don't reach the host.
  return spawn(process.execPath, args, {
    cwd: join(import.meta.dirname, '../..'),
    env,
    stdio: ['ignore', 'inherit', 'pipe'],
  });
}

test("without a language server's port, or on another system than macOS, the host says so and ends", async () => {
  const port = 'VMR_LS_PORT must be the language server port';
  const csrf = 'VMR_LS_CSRF must be the language server CSRF token';
  // The host checks port, token and system in this order, so the first four cases end before the
  // system matters. An absent port becomes NaN, 80.5 is no integer, and 65536 is one above the
  // range.
  const cases: [Record<string, string>, string][] = [
    [{}, port],
    [{ VMR_LS_PORT: '80.5', VMR_LS_CSRF: 'x' }, port],
    [{ VMR_LS_PORT: '65536', VMR_LS_CSRF: 'x' }, port],
    [{ VMR_LS_PORT: '80', VMR_LS_CSRF: '' }, csrf],
    [{ VMR_LS_PORT: '80', VMR_LS_CSRF: 'x' }, 'macOS only'],
  ];
  await Promise.all(
    cases.map(async ([env, error]) => {
      const host = run(env, []);
      // Both waits begin together, or the exit could pass unheard while the error output is still
      // being read.
      const [said, [code]] = await Promise.all([text(host.stderr!), once(host, 'exit')]);
      assert.deepEqual([said, code], [`[DesktopHost] ${error}\n`, 2]);
    }),
  );
});

test('the host serves agents without the Hub, and tells the language server when it ends', async () => {
  using programs = new DesktopPrograms();
  const { ls, port, certificate } = await serve();
  const certificatePath = join(programs.dir, 'cert.pem');
  writeFileSync(certificatePath, certificate.cert);
  const stateDir = join(programs.dir, 'state/of/host');
  const host = run({
    VMR_LS_PORT: String(port),
    VMR_LS_CSRF: 'admin-token',
    VMR_LS_PINNED_CERT_PATH: certificatePath,
    VMR_DESKTOP_HELPER: programs.helper,
    VMR_DESKTOP_HOST_DIR: stateDir,
    VMR_DESKTOP_REMOTE_VIEW: '1',
  });
  try {
    const subscriptions = [await ls.next('subscribe'), await ls.next('subscribe')];
    // Remote viewing adds a second subscription. Finding each by its type keeps the test
    // independent of their order.
    const of = (type: string) =>
      subscriptions.find(({ message }) => message.actuatorType === type)!;
    const { session, message } = of('computer');
    const viewers = of('computer_viewer').message;
    assert.equal(message.actuatorId, readFileSync(join(stateDir, 'desktop_endpoint_id'), 'utf8'));
    assert.equal(viewers.actuatorId, message.actuatorId);
    const label = anyUnpack(viewers.hello!, ComputerViewerHelloSchema)?.desktopLabel;
    assert.equal(label, hostname().slice(0, 64));
    const { ok, error } = await agents(ls, () => session).run('a 1', {
      ...seen,
      actions: [action('CLICK', { xPoints: 5, yPoints: 6 })],
    });
    assert.deepEqual([ok, error], [true, '']);
    assert.equal(programs.requests('click').length, 1);

    host.kill('SIGTERM');
    // The second signal finds `isStopping` set and changes nothing, so the host still ends with
    // code 0.
    host.kill('SIGTERM');
    assert.deepEqual(await once(host, 'exit'), [0, null]);
    const reports = ls.journal.flatMap((entry) =>
      entry.call === 'reportStatus' ? [entry.message.status?.status] : [],
    );
    // One report for each of the two subscriptions.
    assert.equal(reports.filter((status) => status === ActuatorStatus.GOING_AWAY).length, 2);
  } finally {
    // Has no effect after a normal exit. After a failed check it ends the host, which its
    // keep-alive interval would otherwise keep running.
    host.kill('SIGKILL');
  }
});
