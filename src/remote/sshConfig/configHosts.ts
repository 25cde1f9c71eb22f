import { realpath } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { dirname, join, resolve, win32 } from 'node:path';
import { within } from '../../util/within.ts';
import { isHostAlone } from '../destination.ts';
import { openConfigFile, readCapped } from './configFile.ts';
import { parseConfigLine } from './configLine.ts';
import { type IncludeFolders, resolveInclude } from './includes.ts';

/** Levels of included files that are read. ssh itself reads more. */
const MAX_INCLUDE_DEPTH = 5;
const MAX_CONFIG_HOSTS = 1000;
const READ_BUDGET_MS = 2000;
/** Host names that other tools write into configurations by mistake, in place of a missing value. */
const MISSING_VALUE_ALIASES: readonly string[] = ['undefined', 'null'];

interface SshConfigFiles {
  home?: string;
  configPath?: string;
  /** Null skips the system's file, as ssh does with `-F`. */
  systemConfigPath?: string | null;
}

/** Lines that are parsed. Most lines of a big file are others. */
const LINES_THAT_MATTER = /(?<=^\uFEFF?|\n)[ \t]*(?:host|match|include)\b[^\n]*/gi;

interface Walk {
  aliases: Set<string>;
  /** The shallowest depth at which each file was read. */
  depths: Map<string, number>;
  deadline: number;
}

/** The home directory in which ssh looks for the user's files. It ignores HOME. */
export const accountHome = () => userInfo().homedir;

/** Undefined if the system has no account for the user id, as in some containers. ssh doesn't run there. */
function knownHome(): string | undefined {
  try {
    return accountHome();
  } catch {
    return undefined;
  }
}

export function systemSshConfigPath(
  platform: NodeJS.Platform = process.platform,
  env = process.env,
): string {
  if (platform !== 'win32') return '/etc/ssh/ssh_config';
  return win32.join(env.PROGRAMDATA || 'C:\\ProgramData', 'ssh', 'ssh_config');
}

/** Lists the hosts that the user's and the system's configuration name. Never rejects. */
export async function listSshConfigHosts(files: SshConfigFiles = {}): Promise<string[]> {
  const { home = knownHome(), systemConfigPath = systemSshConfigPath() } = files;
  if (home === undefined) return [];
  const userFolder = join(home, '.ssh');
  const userFile = resolve(files.configPath ?? join(userFolder, 'config'));
  const aliases = new Set<string>();
  const walk: Walk = { aliases, depths: new Map(), deadline: performance.now() + READ_BUDGET_MS };
  const read = async () => {
    await walkConfig(userFile, 0, walk, { home, includeFolder: userFolder });
    if (systemConfigPath === null) return;
    const systemFile = resolve(systemConfigPath);
    await walkConfig(systemFile, 0, walk, { home, includeFolder: dirname(systemFile) });
  };
  // A single call may hang on a network drive, so the deadline in `walk` isn't enough.
  await within(READ_BUDGET_MS, read());
  return [...aliases];
}

const walkDone = ({ aliases, deadline }: Walk) =>
  aliases.size >= MAX_CONFIG_HOSTS || performance.now() >= deadline;

async function walkConfig(
  file: string,
  depth: number,
  walk: Walk,
  folders: IncludeFolders,
): Promise<void> {
  if (walkDone(walk)) return;
  const path = await realpath(file).catch(() => undefined);
  // A file is read again only at a smaller depth, where more levels of its included files count.
  if (!path || depth >= (walk.depths.get(path) ?? Number.POSITIVE_INFINITY)) return;
  walk.depths.set(path, depth);
  const text = await readConfigFile(path);

  /** Whether the present lines apply only to some hosts. */
  let conditional = false;
  for (const [line] of text.matchAll(LINES_THAT_MATTER)) {
    if (walkDone(walk)) return;
    const { keyword, args = [] } = parseConfigLine(line) ?? {};
    if (keyword === 'match') conditional = true;
    if (keyword === 'host') {
      conditional = args.some((arg) => arg !== '*');
      for (const arg of args) {
        if (walk.aliases.size >= MAX_CONFIG_HOSTS) return;
        if (isConcreteAlias(arg)) walk.aliases.add(arg);
      }
    }
    if (keyword !== 'include' || conditional || depth >= MAX_INCLUDE_DEPTH) continue;
    for (const arg of args) {
      if (walkDone(walk)) return;
      for (const included of await resolveInclude(arg, folders)) {
        await walkConfig(included, depth + 1, walk, folders);
      }
    }
  }
}

/** Whether a `Host` pattern is the name of a single host. */
const isConcreteAlias = (pattern: string) =>
  isHostAlone(pattern) && !MISSING_VALUE_ALIASES.includes(pattern);

/** The file's text, empty if it can't be read or is too big for a configuration. */
async function readConfigFile(path: string): Promise<string> {
  try {
    await using file = await openConfigFile(path);
    if (!(await file.stat()).isFile()) return '';
    return (await readCapped(file))?.toString() ?? '';
  } catch {
    return '';
  }
}
