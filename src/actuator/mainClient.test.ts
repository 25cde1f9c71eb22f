/*
 * Runs the main process's actuator client against test servers, once in a child process and once
 * in this one. The child shows a whole life: calls before the start, a move to another port, an
 * answer, and a stop after which nothing keeps the process alive. The second test works on the
 * module's shared client directly, to interleave a stop with a new start. Both write the server's
 * certificate to the pinned path before the client connects.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, test } from 'node:test';
import { anyPack } from '@bufbuild/protobuf/wkt';
import { cleanUp, payload, result, serve, viewer } from '../../test/actuator.ts';
import { until } from '../../test/until.ts';
import {
  getMainActuatorClient,
  startMainActuatorClient,
  stopMainActuatorClient,
} from './mainClient.ts';
import { ActuatorStatus } from './proto/gen/actuator_pb.js';
import { ComputerViewerResultSchema } from './proto/gen/computer_viewer_pb.js';

const dir = mkdtempSync(join(tmpdir(), 'actuator-'));
const VMR_LS_PINNED_CERT_PATH = join(dir, 'cert.pem');

// The client is module state and would outlast its test. Stopping one that was never started in
// this process returns at once.
afterEach(async () => {
  await stopMainActuatorClient();
  await cleanUp();
});
after(() => rmSync(dir, { recursive: true }));

/** A whole run of the application's client; the process must end by itself. */
const APPLICATION = `
  import { getMainActuatorClient, mainActuatorClientPortChanged, startMainActuatorClient,
    stopMainActuatorClient } from './src/actuator/mainClient.ts';
  import { result, viewer } from './test/actuator.ts';

  const contexts = [];
  const { handler } = viewer({
    onRequest: (request, context) => process.send(contexts.push(context)),
  });
  mainActuatorClientPortChanged(1);
  getMainActuatorClient().register(handler);
  await stopMainActuatorClient();
  startMainActuatorClient(Number(process.env.PORT), 'admin-token');
  process.on('message', async (port) => {
    if (port) return mainActuatorClientPortChanged(port);
    await contexts[0].fulfill(result(String(contexts.length)));
    await stopMainActuatorClient();
    await stopMainActuatorClient();
    process.disconnect();
  });
`;

// The child sends the number of requests its handler has had so far. A port sent to it moves the
// client; 0 makes it answer the first request and stop. The port change and the stop ahead of its
// start must do nothing.
test('the main client follows the server to its new port, and lets the process end once stopped', async () => {
  const first = await serve();
  writeFileSync(VMR_LS_PINNED_CERT_PATH, first.certificate.cert);
  // Node runs the string as a TypeScript module, whose relative imports resolve from the working
  // directory, here the root of the project.
  const args = ['--import', './shell/register.ts', '--input-type=module-typescript', '-e'];
  const application = spawn(process.execPath, [...args, APPLICATION], {
    cwd: join(import.meta.dirname, '../..'),
    env: { ...process.env, VMR_LS_PINNED_CERT_PATH, PORT: String(first.port) },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  // Listens before anything can end the child, so that an early exit isn't missed.
  const exited = once(application, 'exit');
  try {
    const { message, session } = await first.ls.next('subscribe');
    assert.equal(message.clientName, 'hub-main');
    session.request({ requestId: 'r1', payload });
    await once(application, 'message');
    // While the first server runs, the second can't get its port.
    const second = await serve();
    await first.close();

    application.send(second.port);
    const { session: next } = await second.ls.next('subscribe');
    // The new server sends r1 again. The handler must not get it twice, so after r2 the child has
    // 2 contexts, not 3, and answers with '2'.
    next.request({ requestId: 'r1', payload });
    next.request({ requestId: 'r2', payload });
    await once(application, 'message');
    application.send(0);
    const { message: answer } = await second.ls.next('fulfill');
    // The request came over the first stream, yet its answer must carry the token of the stream
    // that is acknowledged now.
    assert.equal(answer.sessionToken, next.token);
    // The handler has had each request once.
    assert.deepEqual(answer.outcome.value, anyPack(ComputerViewerResultSchema, result('2')));
    const { message: goodbye } = await second.ls.next('reportStatus');
    assert.equal(goodbye.status?.status, ActuatorStatus.GOING_AWAY);
    // Exit code 0 and no signal: the child ended by itself, not through the `kill` below.
    assert.deepEqual(await exited, [0, null]);
  } finally {
    application.kill();
  }
});

test('a start overtakes a stop, and keeps its session', async () => {
  const { ls, port, certificate } = await serve();
  writeFileSync(VMR_LS_PINNED_CERT_PATH, certificate.cert);
  process.env.VMR_LS_PINNED_CERT_PATH = VMR_LS_PINNED_CERT_PATH;
  const { handler, events } = viewer();
  const registration = getMainActuatorClient().register(handler);
  startMainActuatorClient(port, 'admin-token');
  await until('a subscription', () => registration.state === 'subscribed');
  await ls.next('subscribe');
  const stopped = stopMainActuatorClient();
  // Once the goodbye has arrived, the stop is under way but not finished, which is the moment when
  // the new start must come.
  await ls.next('reportStatus');
  startMainActuatorClient(port, 'admin-token');
  await stopped;
  // When the stop finishes, it finds the client started again and leaves the transports open.
  // Closing them would abort this new session, and the request below would not arrive.
  const { session } = await ls.next('subscribe');
  session.request({ requestId: 'r1', payload });
  await until('an event', () => events.length > 0);
  assert.deepEqual(events, ['request r1 viewer']);
});
