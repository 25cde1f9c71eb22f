/** Whether there is such a process, be it only one whose end nobody has seen yet. */
export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
