import { DEFAULT_UPDATER_BASE_URL, PUBLIC_ARTIFACT_BASE_URL } from '../util/services.ts';

export type LinuxArch = 'x64' | 'arm64';
type Get = (url: string) => Promise<Response>;

/** URL of the folder with a released version's builds. */
export async function resolveStableArtifactDir(version: string, get: Get = fetch): Promise<string> {
  const url = `${DEFAULT_UPDATER_BASE_URL}/releases`;
  const response = await get(url);
  if (!response.ok) throw new Error(`Failed to list releases: HTTP ${response.status}`);
  const releases = (await response.json()) as { version: string; execution_id: string }[];
  const release = releases.find((each) => each.version === version);
  if (!release) throw new Error(`Release ${version} not found at ${url}`);
  return `${PUBLIC_ARTIFACT_BASE_URL}/velmora-hub/${version}-${release.execution_id}`;
}

/** URL of the folder with the newest early-release build, whatever this application's version is. */
export async function resolveForemarkArtifactDir(arch: LinuxArch): Promise<string> {
  const url = `${PUBLIC_ARTIFACT_BASE_URL}/foremark/latest-${arch}-linux.yml`;
  const response = await fetch(url);
  if (!response.ok) {
    throw new Error(`Failed to fetch foremark channel file: HTTP ${response.status}`);
  }
  // Imported here, as few users need it.
  const { parse } = await import('yaml');
  // Keeps the version a text: as a number, 1.10 would become 1.1.
  const version = parse(await response.text(), { schema: 'failsafe' })?.version;
  if (!version) throw new Error(`No version in foremark channel file at ${url}`);
  return `${PUBLIC_ARTIFACT_BASE_URL}/foremark/${version}`;
}

/** URL of the Linux language server in a folder of builds. */
export const linuxServerUrl = (folder: string, arch: LinuxArch) =>
  `${folder}/unsigned/language_server-linux-${arch}`;
