import codes from './netErrors.json' with { type: 'json' };

/** The number of an error of Chromium's network stack. The protocol only gives names. */
export function netErrorCode(name: string): number {
  return (codes as Record<string, number>)[name] ?? -2;
}
