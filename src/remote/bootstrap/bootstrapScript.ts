/**
 * Builds the bootstrap script, which finds, installs or starts the user's language server on an SSH host. It consists
 * of a header with the settings and the functions of the `.sh` files in this folder.
 */
import {
  LOGIN_SHELL_DROPPED_VARS,
  LOGIN_SHELL_ENV_WAIT_SEC,
  LOGIN_SHELL_INJECTED_ENV,
  LOGIN_SHELLS_READING_STDIN,
} from '../../languageServer/loginShellPolicy.ts';
import type { Displace } from '../displace.ts';
import {
  REMOTE_CONNECT_TIMEOUT_SEC,
  REMOTE_INSTALL_ROOT,
  REMOTE_UPLOAD_TIMEOUT_SEC,
} from '../remoteServer.ts';
import attach from './attach.sh';
import common from './common.sh';
import install from './install.sh';
import keeper from './keeper.sh';
import lock from './lock.sh';
import loginShell from './loginShell.sh';
import { discoveryFileNameFor, HOST_PATTERN, MARKER_PATTERN, MAX_PID } from './protocol.ts';
import run from './run.sh';
import { isPlainName, isServerPath } from './serverArtifacts.ts';
import sharedHome from './sharedHome.sh';
import start from './start.sh';

export interface BootstrapParams {
  /** The marker of the script's events, see `newMarker`. */
  marker: string;
  /** The server version to install and start. */
  version: string;
  /** Name of the server's data folder, under `~/.ostrel` on the host. */
  appDataDir: string;
  /** The name of the server's discovery file, see `discoveryFileNameFor`. */
  discoveryFileName: string;
  artifacts?: { x64?: { url?: string }; arm64?: { url?: string } };
  /** The server's command line, with its `--csrf_token`. */
  lsArgs: string[];
  /** Path of a server program on the host, which is run instead of an installed one. */
  serverPath?: string;
  /** Only attaches to a running server: installs, starts and stops none. */
  attachOnly?: boolean;
  displace?: Displace;
  lockTimeoutSec?: number;
  startTimeoutSec?: number;
  heartbeatSec?: number;
}

export const DEFAULT_START_TIMEOUT_SEC = 60;
/**
 * Timeout for the install lock of other connects. After it, there is still time to start the server before the
 * application gives up.
 */
export const DEFAULT_LOCK_TIMEOUT_SEC =
  REMOTE_CONNECT_TIMEOUT_SEC - DEFAULT_START_TIMEOUT_SEC - LOGIN_SHELL_ENV_WAIT_SEC;
export const DEFAULT_HEARTBEAT_SEC = 30;
/** Time between two checks of the script whether the server still runs. */
export const DEFAULT_TICK_SEC = 2;
export const MAX_LOCK_TIMEOUT_SEC = 24 * 60 * 60;
export const MAX_START_TIMEOUT_SEC = 3600;
export const MAX_HEARTBEAT_SEC = 3600;
/** Time after which a keeper renews its claim to a home directory that several hosts share. */
export const SHARED_HOME_LEASE_SEC = 30;
/** Age at which other hosts regard such a claim as stale. */
export const SHARED_HOME_STALE_SEC = 180;
/** Timeout for a keeper on another host to stop its server. */
export const SHARED_HOME_TAKE_OVER_SEC = 90;
/** Time between two checks of a keeper whether it should stop its server. */
export const KEEPER_TICK_SEC = 10;
/** Time between SIGTERM and SIGKILL when a server is stopped. */
export const SERVER_STOP_GRACE_SEC = 12;
export const LOG_ROTATE_BYTES = 50 * 2 ** 20;

/**
 * Turns off shell options that the user's environment may have set: `-x` would print the token, and `-m` would give
 * the server another process id than expected.
 */
const SHELL_OPTIONS_OFF = 'set +aCefmvx';

/** Joins shell code without comments and empty lines, since some shells read their input byte by byte. */
const join = (...texts: string[]) => texts.join('\n').replace(/^ *#.*\n|^\n/gm, '');

/** The keeper's script, which runs on the host as long as its server. */
export const KEEPER = join(
  SHELL_OPTIONS_OFF,
  `stop_grace=${SERVER_STOP_GRACE_SEC}`,
  common,
  keeper,
);
const BODY = join(common, run, lock, attach, sharedHome, install, loginShell, start);

const INJECTED_NAMES = Object.keys(LOGIN_SHELL_INJECTED_ENV).join(' ');
const INJECTED_WORDS = Object.entries(LOGIN_SHELL_INJECTED_ENV)
  .map(([name, value]) => `${name}=${shQuote(value)}`)
  .join(' ');

/** Quotes a text as one word of a POSIX shell. */
function shQuote(text: string): string {
  if (text.includes('\0')) throw new Error('shQuote: value contains a NUL character');
  return `'${text.replaceAll("'", "'\\''")}'`;
}

export function buildBootstrapScript(params: BootstrapParams): string {
  checkParams(params);
  const { artifacts, displace, lsArgs } = params;
  const replaced = displace?.kind === 'replace' ? displace.server : undefined;
  const takenOver = displace?.kind === 'takeOver' ? displace.server : undefined;
  const settings: Record<string, string | number | undefined> = {
    marker: params.marker,
    version: params.version,
    appdir: params.appDataDir,
    discname: params.discoveryFileName,
    wsid: flagValue(lsArgs, 'workspace_id'),
    rootname: REMOTE_INSTALL_ROOT,
    url_x64: artifacts?.x64?.url,
    url_arm64: artifacts?.arm64?.url,
    serverpath: params.serverPath,
    attach_only: params.attachOnly ? 1 : 0,
    rep_ver: replaced?.version,
    rep_pid: replaced?.pid,
    to_host: takenOver?.host,
    to_pid: takenOver?.pid,
    lease_sec: SHARED_HOME_LEASE_SEC,
    stale: SHARED_HOME_STALE_SEC,
    to_wait: SHARED_HOME_TAKE_OVER_SEC,
    ktick: Math.min(KEEPER_TICK_SEC, SHARED_HOME_LEASE_SEC),
    keeper_sh: KEEPER,
    tok: flagValue(lsArgs, 'csrf_token'),
    lock_timeout: params.lockTimeoutSec ?? DEFAULT_LOCK_TIMEOUT_SEC,
    upload_timeout: REMOTE_UPLOAD_TIMEOUT_SEC,
    start_timeout: params.startTimeoutSec ?? DEFAULT_START_TIMEOUT_SEC,
    hb: params.heartbeatSec ?? DEFAULT_HEARTBEAT_SEC,
    tick: DEFAULT_TICK_SEC,
    env_timeout: LOGIN_SHELL_ENV_WAIT_SEC,
    rotate_bytes: LOG_ROTATE_BYTES,
    stop_grace: SERVER_STOP_GRACE_SEC,
    injected_env: INJECTED_WORDS,
    injected_names: INJECTED_NAMES,
    dropped_names: LOGIN_SHELL_DROPPED_VARS.join(' '),
    stdin_shells: LOGIN_SHELLS_READING_STDIN.join(' '),
  };
  const assignments = Object.entries(settings).map(([name, value = '']) => {
    return `  vmr_${name}=${typeof value === 'number' ? value : shQuote(value)}`;
  });
  return `#!/bin/sh
${SHELL_OPTIONS_OFF}
vmr_main() {
${assignments.join('\n')}
  vmr_run
}
${startFunction(withoutFlag(lsArgs, 'csrf_token'))}
${BODY}vmr_main; exit "$?"
`;
}

/** The shell function that replaces its process by the server. Only older servers get the token as an argument. */
function startFunction(lsArgs: string[]): string {
  return `vmr_exec_ls() {
  set -- ${lsArgs.map(shQuote).join(' ')}
  unset VELMORA_SERVER_CSRF_TOKEN VMR_REQUIRE_AUTHENTICATED_UI_BOOTSTRAP VELMORA_ENABLE_CREDENTIAL_IMPORT
  case $vmr_tokvia in
    env)
      export VELMORA_SERVER_CSRF_TOKEN="$vmr_tok"
      export VMR_REQUIRE_AUTHENTICATED_UI_BOOTSTRAP=1 VELMORA_ENABLE_CREDENTIAL_IMPORT=1
      ;;
    argv) set -- "$@" --csrf_token "$vmr_tok" ;;
  esac
  set -- "$vmr_bin" "$@"
  case $vmr_hearing in
    */perl) set -- "$vmr_hearing" -e '$SIG{INT} = $SIG{QUIT} = "DEFAULT"; exec @ARGV' -- "$@" ;;
    /*) set -- "$vmr_hearing" --default-signal=INT,QUIT "$@" ;;
  esac
  exec \${vmr_detach:+"$vmr_detach"} "$@" </dev/null >>"$vmr_log" 2>&1
}`;
}

function refuse(problem: string): never {
  throw new Error(`buildBootstrapScript: ${problem}`);
}

const isText = (value: unknown): value is string => typeof value === 'string';

function checkParams(params: BootstrapParams): void {
  const { marker, version, appDataDir, discoveryFileName, artifacts, serverPath } = params;
  if (!isText(marker) || !MARKER_PATTERN.test(marker)) refuse('invalid marker');
  if (!isPlainName(version)) refuse(`invalid version: ${version}`);
  if (!isPlainName(appDataDir)) refuse(`invalid appDataDir: ${appDataDir}`);
  if (!isText(discoveryFileName) || !/^ls_[0-9a-f]{16}\.json$/.test(discoveryFileName)) {
    refuse('invalid discoveryFileName');
  }
  for (const arch of ['x64', 'arm64'] as const) {
    const url = artifacts?.[arch]?.url;
    if (url && !/^https:\/\/[!-~]+$/.test(url)) {
      refuse(`invalid ${arch} artifact URL (https:// required)`);
    }
  }
  checkServerArguments(params);
  if (serverPath !== undefined && !isServerPath(serverPath)) {
    refuse('invalid serverPath (an absolute path is required)');
  }
  if (params.displace) checkDisplace(params.displace, params.attachOnly);
  checkSeconds('lockTimeoutSec', params.lockTimeoutSec, MAX_LOCK_TIMEOUT_SEC);
  checkSeconds('startTimeoutSec', params.startTimeoutSec, MAX_START_TIMEOUT_SEC);
  checkSeconds('heartbeatSec', params.heartbeatSec, MAX_HEARTBEAT_SEC);
}

/** Checks that the server's flags agree with the other parameters. Otherwise no later connect would find the server. */
function checkServerArguments(params: BootstrapParams): void {
  const { lsArgs, version, appDataDir, discoveryFileName } = params;
  if (!Array.isArray(lsArgs)) refuse('lsArgs must be an array');
  if (!lsArgs.every((each) => isText(each) && !/[\u0000-\u001f\u007f]/.test(each))) {
    refuse('lsArgs must be strings without control characters');
  }
  if ((flagValue(lsArgs, 'override_ide_version') ?? version) !== version) {
    refuse('--override_ide_version must equal version');
  }
  if ((flagValue(lsArgs, 'app_data_dir') ?? appDataDir) !== appDataDir) {
    refuse('--app_data_dir must equal appDataDir');
  }
  const workspaceId = flagValue(lsArgs, 'workspace_id');
  if (workspaceId !== undefined && discoveryFileNameFor(workspaceId) !== discoveryFileName) {
    refuse('discoveryFileName does not match --workspace_id');
  }
}

function checkDisplace({ kind, server }: Displace, attachOnly = false): void {
  if (attachOnly) refuse(`${kind} needs a full connect`);
  if (kind === 'replace' && !isPlainName(server.version)) {
    refuse(`invalid replace version: ${server.version}`);
  }
  if (kind === 'takeOver' && !(isText(server.host) && HOST_PATTERN.test(server.host))) {
    refuse('invalid takeOver host');
  }
  if (!isIntegerUpTo(MAX_PID, server.pid)) refuse(`invalid ${kind} pid: ${server.pid}`);
}

const isIntegerUpTo = (max: number, value: number) =>
  Number.isInteger(value) && value >= 1 && value <= max;

function checkSeconds(name: string, value: number | undefined, max: number): void {
  if (value !== undefined && !isIntegerUpTo(max, value)) refuse(`invalid ${name}: ${value}`);
}

const formsOf = (name: string) => [`--${name}`, `-${name}`];

/** The value of a flag. As in the server, the last one counts. */
function flagValue(args: string[], name: string): string | undefined {
  let value: string | undefined;
  for (const [index, arg] of args.entries()) {
    for (const form of formsOf(name)) {
      if (arg === form && index + 1 < args.length) value = args[index + 1];
      if (arg.startsWith(`${form}=`)) value = arg.slice(form.length + 1);
    }
  }
  return value;
}

function withoutFlag(args: string[], name: string): string[] {
  const forms = formsOf(name);
  return args.filter((arg, index) => {
    const isValue = index > 0 && forms.includes(args[index - 1] ?? '');
    return !isValue && !forms.includes(arg) && !forms.some((form) => arg.startsWith(`${form}=`));
  });
}
