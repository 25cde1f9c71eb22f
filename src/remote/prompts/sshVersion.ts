import { execFile } from 'node:child_process';
import { within } from '../../util/within.ts';
import { resolveSshBinary } from '../ssh/sshArgs.ts';

const VERSION_TIMEOUT_MS = 3000;
/** Time to wait for the version in all: a child process of ssh can keep its output open after the kill. */
const VERSION_SETTLE_MS = VERSION_TIMEOUT_MS + 500;

/** Whether the user's ssh puts "(user@host) " before prompts that the host has worded, as it does since version 8.5. */
export async function sshMarksHostPrompts(env: NodeJS.ProcessEnv): Promise<boolean> {
  const output = await within(VERSION_SETTLE_MS, openSshVersion(env)).catch(() => '');
  const [, major, minor] = /OpenSSH_(?:for_Windows_)?(\d+)\.(\d+)/.exec(output ?? '') ?? [];
  return Number(major) > 8 || (Number(major) === 8 && Number(minor) >= 5);
}

/** The output of `ssh -V`. Includes what ssh printed before a timeout. */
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
