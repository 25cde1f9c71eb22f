import { linuxServerUrl, resolveStableArtifactDir } from '../../languageServer/artifacts.ts';
import { PUBLIC_ARTIFACT_BASE_URL } from '../../util/services.ts';
import { errorMessage, RemoteError } from '../errors/remoteError.ts';

/** Names the release that hosts install. Development builds must set it, as they have no release of their own. */
export const SSH_LS_VERSION_ENV = 'VELMORA_SSH_LS_VERSION';
/** Path of a server program on the host, which is used instead of an installed one. */
export const SSH_LS_REMOTE_PATH_ENV = 'VELMORA_SSH_LS_REMOTE_PATH';

/** The language server that a connect may install or start on a host. */
export interface ServerArtifacts {
  version: string;
  x64: { url?: string };
  arm64: { url?: string };
  remotePath?: string;
}

export interface ArtifactsLookup {
  artifacts: ServerArtifacts;
  /** Why no download address was found. Connects can still attach to a running server. */
  resolutionError?: string;
}

interface ArtifactsOptions {
  appVersion: string;
  env: NodeJS.ProcessEnv;
}

/** Whether a text can be the name of a folder on the host. */
export const isPlainName = (text: unknown): text is string =>
  typeof text === 'string' && /^[\w.-]{1,128}$/.test(text) && !/^\.+$/.test(text);

/** Characters in the path of a server program, as many as Linux allows. */
export const MAX_SERVER_PATH = 4096;

/** Whether a text can be the path of a server program on the host. */
export const isServerPath = (path: unknown) =>
  typeof path === 'string' &&
  path.length <= MAX_SERVER_PATH &&
  /^\/[^\u0000-\u001f\u007f]*$/.test(path);

/** The server's version without its download addresses, which is enough to attach to a running server. */
export function serverArtifactsWithoutLookup({
  appVersion,
  env,
}: ArtifactsOptions): ServerArtifacts {
  const version = env[SSH_LS_VERSION_ENV] || appVersion;
  if (!isPlainName(version)) {
    throw new RemoteError('INSTALL_FAILED', `Invalid server version: ${JSON.stringify(version)}`);
  }
  const remotePath = env[SSH_LS_REMOTE_PATH_ENV];
  if (!remotePath) return { version, x64: {}, arm64: {} };
  if (!isServerPath(remotePath)) {
    throw new RemoteError(
      'INSTALL_FAILED',
      `${SSH_LS_REMOTE_PATH_ENV} must be an absolute path on the SSH host: ${JSON.stringify(remotePath)}`,
    );
  }
  return { version, x64: {}, arm64: {}, remotePath };
}

/** Looks up where hosts can download the server. Rejects only if an environment variable is invalid. */
export async function resolveRemoteServerArtifacts({
  isForemark,
  resolveStableDir = resolveStableArtifactDir,
  ...options
}: ArtifactsOptions & {
  isForemark: boolean;
  resolveStableDir?: (version: string) => Promise<string>;
}): Promise<ArtifactsLookup> {
  const artifacts = serverArtifactsWithoutLookup(options);
  if (artifacts.remotePath) return { artifacts };
  const { version } = artifacts;
  try {
    const folder = isForemark
      ? `${PUBLIC_ARTIFACT_BASE_URL}/foremark/${version}`
      : await resolveStableDir(version);
    const x64 = { url: linuxServerUrl(folder, 'x64') };
    const arm64 = { url: linuxServerUrl(folder, 'arm64') };
    return { artifacts: { version, x64, arm64 } };
  } catch (error) {
    const resolutionError = `Could not find the Quorvane server build ${version}: ${errorMessage(error)}. Development builds must set ${SSH_LS_VERSION_ENV} to a released version.`;
    return { artifacts, resolutionError };
  }
}
