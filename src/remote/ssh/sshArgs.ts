import { isAbsolute } from 'node:path';
import { toSshTarget } from '../destination.ts';
import { RemoteError } from '../errors/remoteError.ts';

interface ControlSshOptions {
  /** Normalised by `parseSshDestination`. */
  destination: string;
  socksPort: number;
  /** False only for a second attempt, after a port forward of the user's configuration has failed. */
  exitOnForwardFailure?: boolean;
  batchMode?: boolean;
  /** False if a proxy's login may prompt: ssh's timeout would include the user's time to answer. */
  connectTimeout?: boolean;
  configFile?: string;
  /** Further `-o` options, which overrule the user's configuration. */
  overrides?: string[];
}

/** The ssh program: the one that VELMORA_SSH_BIN names, otherwise the first in PATH. */
export const resolveSshBinary = (env: NodeJS.ProcessEnv = process.env) =>
  env.VELMORA_SSH_BIN || 'ssh';

/** The arguments of ssh for a connection. ssh uses the first value of a setting, so these win over the user's files. */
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
    // With these two, ssh gives up a host that is silent for 45 s.
    'ServerAliveInterval=15',
    'ServerAliveCountMax=3',
    ...(connectTimeout ? ['ConnectTimeout=15'] : []),
    ...(batchMode ? ['BatchMode=yes'] : []),
    // The AI agents on the host get access neither to the user's keys nor to the display.
    'ForwardAgent=no',
    'ForwardX11=no',
    'ForwardX11Trusted=no',
    // ssh refuses a command in its arguments if the configuration has one, too.
    'RemoteCommand=none',
    // Would remove the SOCKS port, which any program on this computer could take then.
    'ClearAllForwardings=no',
    // A connection shared with the user's terminal would end with this one, or keep the SOCKS port open.
    'ControlMaster=no',
    'ControlPath=none',
    // The messages on stderr are needed to explain failures.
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
