import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { plainFs as fs, remove } from './plainFs.ts';

/** Runs a tool without a limit for its output: with a warning for every file it would exceed Node's, and be killed. */
const run = (tool: string, args: string[]) =>
  promisify(execFile)(tool, args, { maxBuffer: Number.POSITIVE_INFINITY });

/** Installs a downloaded build. A failed installation leaves nothing that looks like an installed IDE. */
export async function extractIde(
  archivePath: string,
  installPath: string,
  platform = process.platform,
): Promise<void> {
  await fs.mkdir(dirname(installPath), { recursive: true });
  switch (platform) {
    case 'darwin':
      return installBundle(archivePath, installPath);
    case 'linux':
      return unpack(archivePath, installPath);
    case 'win32':
      await run(archivePath, ['/VERYSILENT', '/MERGETASKS=!runcode']);
      return;
    default:
      throw new Error(`Unsupported platform: ${platform}`);
  }
}

async function installBundle(archivePath: string, installPath: string): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-ide-extract-'));
  try {
    await run('unzip', ['-o', '-q', archivePath, '-d', folder]);
    const bundle = (await fs.readdir(folder)).find((name) => name.endsWith('.app'));
    if (!bundle) throw new Error('No .app bundle found in the downloaded archive');
    await replaceBundle(join(folder, bundle), installPath);
  } finally {
    await remove(folder);
  }
}

/** Replaces the installed bundle, and puts it back if that fails. */
async function replaceBundle(bundle: string, installPath: string): Promise<void> {
  const aside = `${installPath}.old`;
  const isReplacing = existsSync(installPath);
  if (isReplacing) {
    await remove(aside);
    await fs.rename(installPath, aside);
  }
  try {
    await run('mv', [bundle, installPath]);
  } catch (error) {
    await remove(installPath);
    if (isReplacing) await fs.rename(aside, installPath);
    throw error;
  }
  if (isReplacing) await remove(aside);
}

async function unpack(archivePath: string, installPath: string): Promise<void> {
  const isNew = !existsSync(installPath);
  await fs.mkdir(installPath, { recursive: true });
  try {
    await run('tar', ['-xzf', archivePath, '-C', installPath, '--strip-components=1']);
  } catch (error) {
    // An empty folder would count as an installed IDE.
    if (isNew) await remove(installPath);
    throw error;
  }
}
