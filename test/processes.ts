/** Whether a process with this id exists. Also true for a zombie, whose parent hasn't read its exit code yet. */
export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
