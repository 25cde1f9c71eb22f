import { LS_API_SERVER_URL, LS_VANTEL_ENDPOINT } from '../util/services.ts';

interface BaseLsArgs {
  ideVersion: string;
  httpsServerPort: number;
  /** Given only to older servers, which can't read the token from their environment. */
  csrfToken?: string;
  appDataDir: string;
}

/** Command-line flags of every language server, on this computer or on an SSH host. */
export function baseLsArgs(opts: BaseLsArgs): string[] {
  return [
    '--standalone',
    ...['--override_ide_name', 'velmora'],
    ...['--subclient_type', 'hub'],
    ...['--override_ide_version', opts.ideVersion],
    ...['--override_user_agent_name', 'velmora'],
    ...['--https_server_port', String(opts.httpsServerPort)],
    ...(opts.csrfToken ? ['--csrf_token', opts.csrfToken] : []),
    ...['--app_data_dir', opts.appDataDir],
    ...['--api_server_url', LS_API_SERVER_URL],
    ...['--vantel_endpoint', LS_VANTEL_ENDPOINT],
  ];
}
