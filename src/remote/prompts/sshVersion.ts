import { execFile } from 'node:child_process';
import { within } from '../../util/within.ts';
import { resolveSshBinary } from '../ssh/sshArgs.ts';

const VERSION_TIMEOUT_MS = 3000;
/** A child of it may hold its output for longer. */
const VERSION_SETTLE_MS = VERSION_TIMEOUT_MS + 500;

/** Whether the user's ssh puts "(user@host) " before the prompts that a host words. */
export async function sshMarksHostPrompts(env: NodeJS.ProcessEnv): Promise<boolean> {
  const output = await within(VERSION_SETTLE_MS, openSshVersion(env)).catch(() => '');
  const [, major, minor] = /OpenSSH_(?:for_Windows_)?(\d+)\.(\d+)/.exec(output ?? '') ?? [];
  return Number(major) > 8 || (Number(major) === 8 && Number(minor) >= 5);
}

/** What it printed before a kill counts, too. */
function openSshVersion(env: NodeJS.ProcessEnv): Promise<string> {
  const options = {
    env,
    timeout: VERSION_TIMEOUT_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  } as const;
  return new Promise((resolve) => {
    execFile(resolveSshBinary(env), ['-V'], options, (_error, stdout, stderr) =>
      resolve(stdout + stderr),
    );
  });
}
