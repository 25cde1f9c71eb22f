import { randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import { access, chmod, lstat, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { nodeWrapperScript } from '../../languageServer/nodeWrapper.ts';
import { errorMessage, RemoteError } from '../errors/remoteError.ts';
import { checkPrivate } from '../privateDir.ts';
import { HELPER_SCRIPT } from './helper.ts';

const WRAPPER_NAME = 'vmr-askpass';

function refuse(reason: string): never {
  throw new RemoteError('UNKNOWN', `Can't answer ssh's prompts: ${reason}`);
}

/**
 * Writes the askpass program and returns its path. ssh will run whatever file is there, so no other user may
 * have write access to its folders.
 */
export async function installAskpass(userDataDir: string, nodeBinary: string): Promise<string> {
  const { real, why } = await checkPrivate(userDataDir);
  if (why) refuse(`${userDataDir}: ${why}.`);
  const bin = join(real, 'bin');
  const wrapper = join(bin, WRAPPER_NAME);
  const helper = `${wrapper}.cjs`;
  try {
    await mkdir(bin, { recursive: true, mode: 0o700 });
  } catch {
    // If something else has that name, the next check refuses it.
  }
  const stats = await lstat(bin).catch(() => undefined);
  if (!stats?.isDirectory() || stats.uid !== process.getuid?.()) {
    refuse(`${bin} must be a folder of yours.`);
  }
  try {
    // Another part of the application may have made the folder, with a umask that lets a group write.
    if (stats.mode & 0o022) await chmod(bin, stats.mode & ~0o022);
    await writeIfChanged(helper, HELPER_SCRIPT, 0o600);
    await writeIfChanged(wrapper, wrapperScript(nodeBinary, helper), 0o700);
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? errorMessage(error);
    refuse(`couldn't write the helper in ${bin} (${code}).`);
  }
  await access(wrapper, constants.X_OK).catch(() =>
    refuse(`${wrapper} can't run (is its folder mounted noexec?).`),
  );
  return wrapper;
}

/** Drops the user's NODE_OPTIONS, which may keep the executable from running scripts. */
const wrapperScript = (nodeBinary: string, helper: string) =>
  nodeWrapperScript(nodeBinary, helper).replace('\n', '\nunset NODE_OPTIONS\n');

/** Replaces a file by a new one instead of overwriting it, as an ssh may be running it. */
async function writeIfChanged(file: string, content: string, mode: number): Promise<void> {
  const stats = await lstat(file).catch(() => undefined);
  const isOwnFile = stats?.isFile() && stats.uid === process.getuid?.();
  const present = isOwnFile ? await readFile(file, 'utf8').catch(() => undefined) : undefined;
  if (present !== content) {
    const sibling = `${file}.${randomBytes(6).toString('hex')}`;
    try {
      await writeFile(sibling, content, { mode, flag: 'wx' });
      await rename(sibling, file);
    } finally {
      await rm(sibling, { force: true });
    }
  }
  // The umask may have removed permissions when the file was created.
  await chmod(file, mode);
}
