import { arch, platform } from 'node:os';
import type { Protocol } from 'devtools-protocol';
import { runningEngine } from '../state.ts';

let product = () => 'Electron/0.0.0';
let chosen: string | undefined;

/** Tells whose name stands in the user agent: "Name/1.2.3". */
export function nameProduct(name: () => string): void {
  product = name;
}

/** What all sessions say that were told nothing else. */
export const userAgentFallback = {
  get: (): string =>
    chosen ??
    runningEngine().userAgent.replace(
      /HeadlessChrome(\S+)/,
      `${product().replaceAll(' ', '')} Chrome$1 Electron/${process.versions.electron ?? '0.0.0'}`,
    ),
  set: (userAgent: string): void => {
    chosen = userAgent;
  },
};

/** With an own user agent a page forgets its client hints, so they are told again. */
export function userAgentOverride(
  userAgent: string,
): Protocol.Emulation.SetUserAgentOverrideRequest {
  const { version } = runningEngine();
  const brands = (full: string) => [
    { brand: 'Not:A-Brand', version: '8' },
    { brand: 'Chromium', version: full },
  ];
  return {
    userAgent,
    userAgentMetadata: {
      brands: brands(version.split('.')[0] ?? ''),
      fullVersionList: brands(version),
      platform: { darwin: 'macOS', win32: 'Windows' }[platform() as string] ?? 'Linux',
      platformVersion: '',
      architecture: arch() === 'arm64' ? 'arm' : 'x86',
      bitness: '64',
      model: '',
      mobile: false,
    },
  };
}
