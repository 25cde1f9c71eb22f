import { isAbsolute } from 'node:path';
import { toSshTarget } from '../destination.ts';
import { RemoteError } from '../errors/remoteError.ts';

export interface ControlSshOptions {
  /** In the form that `parseSshDestination` gives. */
  destination: string;
  socksPort: number;
  /** Off only for the second run after a port forward of the user's own configuration failed. */
  exitOnForwardFailure?: boolean;
  batchMode?: boolean;
  /** Off when a proxy's login may ask: ssh would count the user's time to answer, too. */
  connectTimeout?: boolean;
  configFile?: string;
  /** Settings that the user's configuration has otherwise. */
  overrides?: string[];
}

/** The user's own ssh, or the one that a variable names. */
export const resolveSshBinary = (env: NodeJS.ProcessEnv = process.env) =>
  env.VELMORA_SSH_BIN || 'ssh';

/** ssh takes the first value that it sees: what stands here wins over the user's files. */
export function buildControlSshArgs(options: ControlSshOptions): string[] {
  const { socksPort, configFile } = options;
  const { exitOnForwardFailure = true, batchMode = true, connectTimeout = true } = options;
  if (!Number.isInteger(socksPort) || socksPort < 1 || socksPort > 65535) {
    throw new RangeError(`Invalid SOCKS port: ${socksPort}`);
  }
  if (configFile !== undefined && (!isAbsolute(configFile) || /[\0\r\n]/.test(configFile))) {
    throw new RemoteError('INVALID_DESTINATION', 'Invalid SSH config file.');
  }
  const target = toSshTarget(options.destination);
  const settings = [
    `ExitOnForwardFailure=${exitOnForwardFailure ? 'yes' : 'no'}`,
    // Together they notice a silent host after 45 s.
    'ServerAliveInterval=15',
    'ServerAliveCountMax=3',
    ...(connectTimeout ? ['ConnectTimeout=15'] : []),
    ...(batchMode ? ['BatchMode=yes'] : []),
    // The host's agents get neither the user's keys nor the display.
    'ForwardAgent=no',
    'ForwardX11=no',
    'ForwardX11Trusted=no',
    // ssh refuses our command beside a configured one.
    'RemoteCommand=none',
    // Without its tunnel, anybody on this computer could take the SOCKS port.
    'ClearAllForwardings=no',
    // A shared connection would end with ours, or keep our SOCKS port.
    'ControlMaster=no',
    'ControlPath=none',
    // Its messages explain failures, also to those who configured silence.
    'LogLevel=INFO',
    ...(options.overrides ?? []),
  ];
  return [
    ...(configFile === undefined ? [] : ['-F', configFile]),
    '-T',
    ...['-D', `127.0.0.1:${socksPort}`],
    ...settings.flatMap((setting) => ['-o', setting]),
    ...target.options,
    '--',
    target.destination,
    ...['sh', '-s'],
  ];
}
