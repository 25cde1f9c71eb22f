/*
 * Runs connectOrTakeOver against stubs, once for each pairing of two obstacles with five
 * situations. The stub connector fails with the obstacle until it is given a displacement, so
 * getting the moved session proves that a second connect was made. The stub question runs the
 * case's answer, which can also change the host while the question is open.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BaseWindow } from 'electron';
import type { SshSession } from '../../connection/sshConnection.ts';
import type { Displace } from '../../displace.ts';
import type { OtherHost, RemoteErrorOptions } from '../../errors/remoteError.ts';
import { RemoteError } from '../../errors/remoteError.ts';
import type { RemoteQuestions } from '../../questions/remoteQuestions.ts';
import { Hosts, type UpLink } from '../hostEntry.ts';
import type { SshWindows } from '../windows/sshWindows.ts';
import type { ConnectOptions, HostConnector } from './hostConnector.ts';
import { KeptServers } from './keptServers.ts';
import { ServerDisplacer } from './serverDisplacer.ts';

const otherHost: OtherHost = { state: 'live', pid: 7, host: 'far', here: 'near' };
const deafServer = { version: '1', pid: 7 };
const picker = {} as BaseWindow;

test('a server that blocks a connect is stopped only if the user agrees and it still runs', async () => {
  const moved = { url: 'moved' } as SshSession;
  const reached = { url: 'reached' } as SshSession;
  type Answer = (host: ReturnType<Hosts['entryFor']>, hosts: Hosts) => boolean | undefined;
  // The end is the session that the call resolves to, or the message of its rejection. With nobody
  // to ask, a question would reject with 'asked' and so miss the expected 'the failure'.
  const cases: [
    what: string,
    promptParent: BaseWindow | undefined,
    answer: Answer,
    end: unknown,
  ][] = [
    ['agreed', picker, () => true, moved],
    ['refused', picker, () => false, 'the failure'],
    ['nobody to ask', undefined, () => assert.fail('asked'), 'the failure'],
    [
      'another connect has reached the server',
      picker,
      (host) => {
        // The link is looked at before the answer, so an undefined answer still ends with this
        // session and not with the first failure.
        host.link = { state: 'up', session: reached } as UpLink;
        return undefined;
      },
      reached,
    ],
    [
      'the host was forgotten',
      picker,
      (host, hosts) => {
        // Agreeing doesn't help here: the host is disposed by the time the answer arrives, so no
        // second connect is made.
        hosts.dispose(host);
        return true;
      },
      'Connection cancelled.',
    ],
  ];
  const obstacles: [Displace, RemoteErrorOptions][] = [
    [{ kind: 'takeOver', server: otherHost }, { otherHost }],
    [{ kind: 'replace', server: deafServer }, { deafServer }],
  ];
  for (const [wanted, obstacle] of obstacles) {
    for (const [what, promptParent, answer, end] of cases) {
      const hosts = new Hosts();
      const host = hosts.entryFor('devbox');
      const connectEntry = async (_host: unknown, { displace }: ConnectOptions) => {
        // The first connect carries no displacement and fails with the obstacle. The second must
        // name the same server and the kind that fits it: replace for a deaf one, takeOver for one
        // on another host.
        if (!displace) throw new RemoteError('UNKNOWN', 'the failure', obstacle);
        assert.deepEqual(displace, wanted);
        return moved;
      };
      const displacer = new ServerDisplacer({
        hosts,
        connector: { connectEntry } as unknown as HostConnector,
        keptServers: new KeptServers(),
        windows: {} as SshWindows,
        questions: { askOnce: async () => answer(host, hosts) } as unknown as RemoteQuestions,
      });
      const connected = displacer.connectOrTakeOver(host, { promptParent });
      assert.equal(await connected.catch(({ message }) => message), end, what);
    }
  }
});
