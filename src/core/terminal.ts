import { readFileSync } from 'node:fs';
import { createInterface, type Interface } from 'node:readline';
import { isatty } from 'node:tty';

const FOREGROUND_CHECK_MS = 500;

/** Lets the application outlive the reader of its output: a closed terminal, or `| head`. */
export function surviveClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

/** Calls `onLine` for each line typed while the application is in the terminal's foreground. */
export function readInputLines(onLine: (line: string) => void): void {
  let lines: Interface | undefined;
  const follow = () => {
    // A read in the background would take input from the shell, or stop the process by a signal.
    if (isatty(0) && !isInForeground()) return lines?.pause();
    // Under `nohup` the input can't be read, which emits an error.
    lines ??= createInterface({ input: process.stdin })
      .on('line', onLine)
      .on('error', () => {});
    lines.resume();
  };
  follow();
  if (!isatty(0)) return;
  // SIGCONT comes only after a stop. A running job that is brought to the foreground gets no signal.
  process.on('SIGCONT', follow);
  setInterval(follow, FOREGROUND_CHECK_MS).unref();
}

/** Whether the process is in the terminal's foreground. Assumed where there is no `/proc`. */
function isInForeground(): boolean {
  try {
    // The fields after the process name: state, parent, process group, session, terminal, foreground process group.
    const fields = readFileSync('/proc/self/stat', 'utf8').replace(/.*\) /s, '').split(' ');
    return fields[2] === fields[5];
  } catch {
    return true;
  }
}
