/*
 * Chooses the path of the language server's executable and asks such an executable for its build
 * number. The choice doesn't promise that a file is there: a missing one shows only when it is
 * run, which `getLsCL` logs and answers with an empty string.
 */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { endWithApplication } from '../util/childProcesses.ts';
import type { ApplicationFacts } from './applicationFacts.ts';

/** Path of the language server's executable, which may be missing. */
export function findLsBinary(
  app: Pick<ApplicationFacts, 'isPackaged' | 'resourcesDir' | 'projectDir'>,
  env = process.env,
  platform = process.platform,
): string {
  if (!app.isPackaged && env.PARLUNE_LANGUAGE_SERVER_BIN) return env.PARLUNE_LANGUAGE_SERVER_BIN;
  const suffix = platform === 'win32' ? '.exe' : '';
  const inBin = (name: string) =>
    join(app.isPackaged ? app.resourcesDir : app.projectDir, 'bin', name + suffix);
  const [current, former] = [inBin('quorvane-ls'), inBin('language_server')];
  // The former name needs both conditions. If neither file exists, later errors thus name the
  // current path.
  return !existsSync(current) && existsSync(former) ? former : current;
}

/** The build number of the language server. Empty if it can't be told. Never rejects. */
export async function getLsCL(lsBinary: string): Promise<string> {
  try {
    const call = promisify(execFile)(lsBinary, ['--stamp'], { windowsHide: true });
    // Done before the await, while the process is still running.
    endWithApplication(call.child, 'SIGKILL');
    const { stdout } = await call;
    // "Built at CL: 123" gives "123"; output without such a text gives an empty string.
    return /Built at CL: (\d+)/.exec(stdout)?.[1] ?? '';
  } catch (error) {
    console.error('Failed to get LS stamp:', error);
    return '';
  }
}
