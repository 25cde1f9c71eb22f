import { readFileSync } from 'node:fs';
import { createInterface, type Interface } from 'node:readline';
import { isatty } from 'node:tty';

const FOREGROUND_CHECK_MS = 500;

/** Lets the application outlive the reader of its output: a closed terminal, or `| head`. */
export function surviveClosedOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

/** Hands over each line of the input, but never one that is typed for the shell. */
export function readInputLines(onLine: (line: string) => void): void {
  let lines: Interface | undefined;
  const follow = () => {
    // In the background a read takes what isn't ours, or stops the whole application.
    if (isatty(0) && !isInForeground()) return lines?.pause();
    // `nohup` leaves an input that can't be read.
    lines ??= createInterface({ input: process.stdin })
      .on('line', onLine)
      .on('error', () => {});
    lines.resume();
  };
  follow();
  if (!isatty(0)) return;
  // A stopped job is told when it goes on, but nobody tells one that runs of its way to the front.
  process.on('SIGCONT', follow);
  setInterval(follow, FOREGROUND_CHECK_MS).unref();
}

/** Whether the terminal listens to our process group; systems that can't tell it count as one that does. */
function isInForeground(): boolean {
  try {
    // After the name, which can hold anything: state, parent, group, session, terminal, its group.
    const fields = readFileSync('/proc/self/stat', 'utf8').replace(/.*\) /s, '').split(' ');
    return fields[2] === fields[5];
  } catch {
    return true;
  }
}
