import { arch, platform } from 'node:os';
import type { Protocol } from 'devtools-protocol';
import { runningEngine } from '../state.ts';

let product = () => 'Electron/0.0.0';
let chosen: string | undefined;

/** Sets the function that gives the product in the user agent, such as "Name/1.2.3". */
export function setProductName(name: () => string): void {
  product = name;
}

/** The user agent of sessions that have none of their own. */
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

/** The protocol's override for a user agent. It removes the client hints, so these are set as well. */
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
