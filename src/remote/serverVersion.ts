/** The numbers of a release's version. Undefined for development builds, whose numbers are all 0. */
function releaseParts(version: string): bigint[] | undefined {
  if (!/^\d{1,32}(?:\.\d{1,32}){0,7}$/.test(version)) return undefined;
  const parts = version.split('.').map(BigInt);
  return parts.some((part) => part > 0n) ? parts : undefined;
}

/** Whether both versions are releases and `candidate` is newer. */
export function isNewerRelease(candidate: string, than: string): boolean {
  const [newer, older] = [releaseParts(candidate), releaseParts(than)];
  if (!newer || !older) return false;
  for (let index = 0; index < Math.max(newer.length, older.length); index++) {
    const [a, b] = [newer[index] ?? 0n, older[index] ?? 0n];
    if (a !== b) return a > b;
  }
  return false;
}
