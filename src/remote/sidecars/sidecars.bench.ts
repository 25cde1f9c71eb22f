import type { Session } from 'electron';
import { SshClient } from '../../../test/sshClient.ts';
import { SshHost } from '../../../test/sshHost.ts';
import { installRemoteSidecarProtocol } from './sidecarProtocol.ts';

const REQUESTS = 1000;

/** Measures a plug-in's page that loads all its modules at the same time. */
export async function bench(): Promise<void> {
  const script = { sidecars: [{ sidecarId: 'notes', webPort: 1 }] };
  await using host = await SshHost.start({ script });
  await using client = new SshClient(host);
  await client.connection.connect();
  let answer: (request: Request) => Promise<Response> = async () => Response.error();
  const protocol = { handle: (_: string, handler: typeof answer) => (answer = handler) };
  installRemoteSidecarProtocol({ protocol } as unknown as Session, () => client.connection);

  const load = async (_: unknown, i: number) => {
    const response = await answer(new Request(`plugin://notes-1/${i}`));
    if (!(await response.text()).startsWith(`GET /${i} `)) throw new Error('A wrong answer');
  };
  await load(0, 0);
  const start = performance.now();
  await Promise.all(Array.from({ length: REQUESTS }, load));
  const time = performance.now() - start;
  console.log(`sidecars: ${REQUESTS} requests at once through ssh: ${time.toFixed(0)} ms`);
}
