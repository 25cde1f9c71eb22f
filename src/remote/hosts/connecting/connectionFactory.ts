/*
 * Builds the connection for one connect of a host. The outer call binds the shared questions and
 * the sign-in callback; the function it returns then takes a host, the rights of one connect and
 * its inputs. The callbacks close over that host, so prompts, confirmations and sign-in errors are
 * tied to it. The caller starts the connection itself, with `connect()`.
 */
import { app, net } from 'electron';
import { shellNodeBinary } from '../../../languageServer/nodeWrapper.ts';
import { protocolSchemeFor } from '../../../util/deepLinkScheme.ts';
import { getAppDataDirName } from '../../../util/paths.ts';
import { windowsForHost } from '../../../windows/backends.ts';
import { openExternalSafely } from '../../../windows/externalLinks.ts';
import { SshConnection } from '../../connection/sshConnection.ts';
import { openTransport } from '../../connection/transport.ts';
import { sshMarksHostPrompts } from '../../prompts/sshVersion.ts';
import type { RemoteQuestions } from '../../questions/remoteQuestions.ts';
import { authSuccessUrl } from '../../signIn/signInReturn.ts';
import { logError, reportError } from '../failures.ts';
import type { CreateConnection } from './hostConnector.ts';

interface NewConnectionOptions {
  questions: RemoteQuestions;
  onSignedIn: (hostId: string) => void;
}

/** Returns a function that makes an `SshConnection` to a host and connects it with the rest of the application. */
export const connectionFactory =
  ({ questions, onSignedIn }: NewConnectionOptions): CreateConnection =>
  (host, { attachOnly, displace, promptParents, asksAgain = false }, { env, server }) => {
    const { hostId, destination, configFile, label } = host;
    // Runs `ssh -V` meanwhile, and is awaited when ssh asks.
    const areMarked = promptParents && sshMarksHostPrompts(env);
    const connection = new SshConnection({
      destination,
      configFile,
      label,
      server,
      attachOnly,
      displace,
      askpass: promptParents && {
        nodeBinary: shellNodeBinary(),
        ask: async (prompt) => {
          // The check began before the connection was made, so a prompt waits only for what is
          // left of it. No result counts as unmarked.
          const hostPromptsMarked = (await areMarked) ?? false;
          const retry = prompt.retry || asksAgain;
          const marked = { ...prompt, retry, hostPromptsMarked };
          // Passes the array itself, not a copy: `#joinAttempt` pushes the windows of callers that
          // join this connect, so a later prompt can show on those too.
          const answer = await questions.prompts.askOn(promptParents, label, marked);
          // `HostConnector` compares this count before and after a connect that lost its
          // connection, and connects a second time only if it grew. A cancelled prompt must not
          // count as an answer.
          if (answer.kind !== 'cancel') host.answeredPrompts++;
          return answer;
        },
      },
      userDataDir: app.getPath('userData'),
      appDataDirName: getAppDataDirName(),
      createTransport: (socksPort) => openTransport(hostId, socksPort),
      openExternal: (url) => openExternalSafely(url, 'unconfirmed'),
      confirmOrganizationSignIn: (provider, signal) =>
        questions.confirmOrganizationSignIn(host, provider, signal),
      confirmLoopbackSignIn: (origin, signal) =>
        questions.confirmLoopbackSignIn(host, origin, signal),
      signInSuccessUrl: authSuccessUrl(protocolSchemeFor(app.getName())),
      onSignedIn: () => onSignedIn(hostId),
      env,
      fetch: net.fetch as typeof fetch,
      log: (line) => console.log(line),
    });
    connection.on('signInError', (error) => {
      // Looked up when the error arrives, as windows may have opened or closed since the
      // connection was made.
      const [window] = windowsForHost(hostId);
      if (window) reportError(questions, window, host, 'Sign-in failed', error);
      // Without a parent window, a message box would block the whole application.
      else logError(host, 'Sign-in failed', error);
    });
    return connection;
  };
