import { baseLsArgs } from '../../languageServer/lsArgs.ts';
import { REMOTE_LS_WORKSPACE_ID } from '../remoteServer.ts';

interface RemoteLsArgs {
  version: string;
  csrfToken: string;
  appDataDir: string;
}

/** The command line of the language server on an SSH host. */
export const buildRemoteLsArgs = ({ version, csrfToken, appDataDir }: RemoteLsArgs) => [
  // Port 0 makes the server choose a free one, which it writes into its discovery file.
  ...baseLsArgs({ ideVersion: version, httpsServerPort: 0, csrfToken, appDataDir }),
  '--enable_sidecars',
  // The server and its agents outlive a lost connection.
  '--persistent_mode',
  ...['--workspace_id', REMOTE_LS_WORKSPACE_ID],
];
