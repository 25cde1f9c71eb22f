import codes from './netErrors.json' with { type: 'json' };

/** Chromium's number for a network error, as the protocol has only names. */
export function netErrorCode(name: string): number {
  return (codes as Record<string, number>)[name] ?? -2;
}
