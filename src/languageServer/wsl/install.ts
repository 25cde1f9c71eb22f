import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { whySpawnFailed } from '../../util/childProcesses.ts';
import {
  linuxServerUrl,
  resolveForemarkArtifactDir,
  resolveStableArtifactDir,
} from '../artifacts.ts';
import { decodeWslOutput, execWsl, wslExe, wslShellArgs } from './tool.ts';

/** Folder of an installed server. The distribution's own sh expands `$HOME`. */
const serverInstallDir = (version: string) => `$HOME/.quorvane-server/bin/${version}`;
const serverBinaryPath = (version: string) => `${serverInstallDir(version)}/language_server`;

/**
 * An sh script that installs the server from its standard input. The file gets its final name only once it is complete
 * and its digest is right.
 */
export function buildInstallScript(version: string, sha256Hex: string): string {
  return [
    'set -e',
    `dir="${serverInstallDir(version)}"`,
    'mkdir -p "$dir"',
    'tmp="$dir/.language_server.partial.$$"',
    `trap 'rm -f "$tmp"' EXIT`,
    'cat > "$tmp"',
    `echo "${sha256Hex}  $tmp" | sha256sum -c - >/dev/null`,
    'chmod +x "$tmp"',
    'mv -f "$tmp" "$dir/language_server"',
    'trap - EXIT',
  ].join('; ');
}

async function isServerInstalled(distro: string, version: string): Promise<boolean> {
  try {
    await execWsl(wslShellArgs(distro, `test -x "${serverBinaryPath(version)}"`));
    return true;
  } catch {
    return false;
  }
}

async function installServerBinary(
  distro: string,
  version: string,
  bytes: Uint8Array,
): Promise<void> {
  if (await isServerInstalled(distro, version)) {
    console.log(`[WSL] Server ${version} already installed in ${distro}`);
    return;
  }
  const digest = createHash('sha256').update(bytes).digest('hex');
  console.log(`[WSL] Installing server ${version} into ${distro}…`);
  const child = spawn(wslExe(), wslShellArgs(distro, buildInstallScript(version, digest)), {
    stdio: ['pipe', 'ignore', 'pipe'],
    windowsHide: true,
  });
  if (child.pid === undefined) throw await whySpawnFailed(child);
  const errorOutput = buffer(child.stderr);
  const { promise: ended, resolve, reject } = Promise.withResolvers<number | null>();
  child.on('error', reject).on('close', resolve);
  child.stdin.on('error', (error: NodeJS.ErrnoException) => {
    // If the script stops reading, its exit code tells why. On Windows that error may be EOF.
    if (error.code !== 'EPIPE' && error.code !== 'EOF') reject(error);
  });
  child.stdin.end(bytes);
  const code = await ended;
  if (code !== 0) {
    const reason = decodeWslOutput(await errorOutput);
    throw new Error(`WSL install failed (code=${code}): ${reason}`);
  }
  console.log(`[WSL] Installed server ${version} into ${distro}`);
}

/** The Linux language server for this version: a file that a developer names, or a download. */
async function resolveServerBinarySource(
  version: string,
  isForemark: boolean,
): Promise<Uint8Array> {
  const path = process.env.VELMORA_WSL_LS_PATH;
  if (path) {
    if (!existsSync(path)) throw new Error(`VELMORA_WSL_LS_PATH does not exist: ${path}`);
    return readFile(path);
  }
  const arch = process.arch === 'arm64' ? 'arm64' : 'x64';
  const folder = isForemark
    ? await resolveForemarkArtifactDir(arch)
    : await resolveStableArtifactDir(version);
  const url = linuxServerUrl(folder, arch);
  console.log(`[WSL] Downloading server binary from ${url}`);
  const response = await fetch(url);
  if (!response.ok) {
    throw new Error(`Failed to download WSL server binary: HTTP ${response.status}`);
  }
  return response.bytes();
}

/** Installs this version's server in the distribution if it is missing. Resolves with its path there. */
export async function ensureServerInstalled(
  distro: string,
  version: string,
  isForemark: boolean,
  onStatus: (status: string) => void = () => {},
): Promise<string> {
  if (!(await isServerInstalled(distro, version))) {
    onStatus('Downloading the Quorvane binary…');
    const bytes = await resolveServerBinarySource(version, isForemark);
    onStatus(`Installing into ${distro}…`);
    await installServerBinary(distro, version, bytes);
  }
  return serverBinaryPath(version);
}
