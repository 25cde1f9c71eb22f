/** Headers as Electron passes them to the application. */
export type Headers = Record<string, string | string[]>;

interface Entry {
  name: string;
  value: string;
}

export const toEntries = (headers: Headers): Entry[] =>
  Object.entries(headers).flatMap(([name, value]) =>
    [value].flat().map((single) => ({ name, value: `${single}` })),
  );

/**
 * Groups the values of each header, under the spelling that came first. Servers choose the names, so a name may be
 * "__proto__".
 */
export function fromEntries(entries: Entry[]): Record<string, string[]> {
  const headers = new Map<string, [name: string, values: string[]]>();
  for (const { name, value } of entries) {
    const known = headers.get(name.toLowerCase());
    if (known) known[1].push(value);
    else headers.set(name.toLowerCase(), [name, [value]]);
  }
  return Object.fromEntries(headers.values());
}

/** Headers as in Node's `IncomingMessage`: one string for each name, but a list for `set-cookie`. */
export const joined = (headers: Headers): Headers =>
  Object.fromEntries(
    Object.entries(lowered(headers)).map(([name, value]) => [
      name,
      name === 'set-cookie' ? [value].flat() : [value].flat().join(', '),
    ]),
  );

export const lowered = (headers: Headers): Headers =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]));

export const valuesOf = (headers: Headers, name: string): string[] =>
  [lowered(headers)[name] ?? []].flat();

export function isSame(a: Headers, b: Headers): boolean {
  const text = (headers: Headers) =>
    toEntries(lowered(headers))
      .map(({ name, value }) => `${name}:${value}`)
      .sort()
      .join('\n');
  return a === b || text(a) === text(b);
}
