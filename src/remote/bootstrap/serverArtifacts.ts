import { linuxServerUrl, resolveStableArtifactDir } from '../../languageServer/artifacts.ts';
import { PUBLIC_ARTIFACT_BASE_URL } from '../../util/services.ts';
import { errorMessage, RemoteError } from '../errors/remoteError.ts';

/** The release that hosts install; development builds have none of their own and must set it. */
export const SSH_LS_VERSION_ENV = 'VELMORA_SSH_LS_VERSION';
/** A server program that lies on the host already: nothing is installed then. */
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
  /** Why there are no addresses. A running server can be attached to all the same. */
  resolutionError?: string;
}

export interface ArtifactsOptions {
  appVersion: string;
  env: NodeJS.ProcessEnv;
}

/** A name that can be a folder on the host: never one made of dots alone. */
export const isPlainName = (text: unknown): text is string =>
  typeof text === 'string' && /^[\w.-]{1,128}$/.test(text) && !/^\.+$/.test(text);

const isRemotePath = (path: string) => /^\/[^\u0000-\u001f\u007f]{0,4095}$/.test(path);

/** What is known without asking any service: all that attaching needs. */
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
  if (!isRemotePath(remotePath)) {
    throw new RemoteError(
      'INSTALL_FAILED',
      `${SSH_LS_REMOTE_PATH_ENV} must be an absolute path on the SSH host: ${JSON.stringify(remotePath)}`,
    );
  }
  return { version, x64: {}, arm64: {}, remotePath };
}

/** Where hosts download the server. Rejects only when one of the variables is bad. */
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
