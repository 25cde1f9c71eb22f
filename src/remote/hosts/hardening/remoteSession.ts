import { app, type Session, type WebContents } from 'electron';
import { certFingerprint256 } from '../../../util/lsTrust.ts';
import { unexpected } from '../../../util/unexpected.ts';
import { isRemoteContents, markRemoteSession, remoteBackendOf } from '../../../windows/backends.ts';
import { removeSessionPreloads } from '../../../windows/sessionPreloads.ts';
import { isOwnMicrophoneCheck, isOwnMicrophoneRequest } from './microphone.ts';
import { shouldBlockRemoteRequest } from './requestFilter.ts';

/** What the rules of a host's session depend on. Called for each decision, since the host's state changes. */
interface RemoteSessionPolicy {
  /** Origin of the host's page. Undefined while the host isn't connected. */
  allowedOrigin(): string | undefined;
  onBlocked(url: string): void;
  /** Asks the user whether the page's host may use the microphone. */
  askMicrophone(contents: WebContents): Promise<boolean>;
  microphoneRefused(): boolean;
}

/** Permissions that hosts' pages get without a question. */
const ALWAYS_ALLOWED_PERMISSIONS: readonly string[] = ['clipboard-sanitized-write', 'fullscreen'];

/** The latest policy of each session. */
const policies = new WeakMap<Session, RemoteSessionPolicy>();

/**
 * Keeps the pages in a host's session away from this computer's local network and devices. To be called before the
 * first page loads. Further calls for the same session only replace the policy.
 */
export function hardenRemoteSession(session: Session, policy: RemoteSessionPolicy): void {
  removeSessionPreloads(session);
  refuseRemoteClientCertificates();
  const isHardened = policies.has(session);
  policies.set(session, policy);
  if (isHardened) return;
  markRemoteSession(session);
  const current = () => policies.get(session) as RemoteSessionPolicy;
  filterRequests(session, current);
  decidePermissions(session, current);
  refuseDevices(session);
}

/**
 * Accepts only the self-signed certificate that the host's server had at the connect. If none could be read then, the
 * first one that a page gets counts. The check must outlive the connection: once ssh has ended, any program on this
 * computer can listen on its port, and Chromium repeats interrupted requests there.
 */
export function trustServerCertificate(session: Session, fingerprint?: string): void {
  const [ACCEPT, REFUSE, AS_CHROMIUM] = [0, -2, -3];
  let expected = fingerprint;
  session.setCertificateVerifyProc(({ hostname, certificate }, callback) => {
    if (hostname !== '127.0.0.1') return callback(AS_CHROMIUM);
    const shown = certFingerprint256(certificate.data);
    expected ??= shown;
    callback(shown === expected ? ACCEPT : REFUSE);
  });
}

function filterRequests(session: Session, policy: () => RemoteSessionPolicy): void {
  session.webRequest.onBeforeRequest(({ url }, answer) => {
    let cancel = true;
    try {
      cancel = shouldBlockRemoteRequest(url, policy().allowedOrigin());
      if (cancel) policy().onBlocked(url);
    } catch (error) {
      // If the check itself has failed, `cancel` is still true. If only the log entry has, the decision stands.
      unexpected(error);
    }
    answer({ cancel });
  });
}

function decidePermissions(session: Session, policy: () => RemoteSessionPolicy): void {
  type Request = Parameters<NonNullable<Parameters<Session['setPermissionRequestHandler']>[0]>>;
  const isOwnRequest = ([contents, permission, , details]: Request) =>
    remoteBackendOf(contents) !== undefined &&
    isOwnMicrophoneRequest(permission, details, policy().allowedOrigin());
  const decide = async (request: Request) => {
    const [contents, permission] = request;
    if (ALWAYS_ALLOWED_PERMISSIONS.includes(permission)) return true;
    if (!isOwnRequest(request) || !(await policy().askMicrophone(contents))) return false;
    // While the user was asked, the window may have closed or the host's server have moved.
    return isOwnRequest(request);
  };
  session.setPermissionRequestHandler((...request) => {
    const answer = request[2];
    decide(request).then(answer, (error) => {
      unexpected(error);
      answer(false);
    });
  });

  // Pages check the permission before they request it, so the microphone counts as allowed until the user refuses.
  session.setPermissionCheckHandler((contents, permission, origin, details) => {
    if (ALWAYS_ALLOWED_PERMISSIONS.includes(permission)) return true;
    try {
      const { allowedOrigin, microphoneRefused } = policy();
      return (
        contents !== null &&
        remoteBackendOf(contents) !== undefined &&
        isOwnMicrophoneCheck(permission, origin, details, allowedOrigin()) &&
        !microphoneRefused()
      );
    } catch (error) {
      unexpected(error);
      return false;
    }
  });
}

function refuseDevices(session: Session): void {
  session.setDevicePermissionHandler(() => false);
  session.on('select-hid-device', (event, _details, choose) => {
    event.preventDefault();
    choose();
  });
  session.on('select-usb-device', (event, _details, choose) => {
    event.preventDefault();
    choose();
  });
  session.on('select-serial-port', (event, _ports, _contents, choose) => {
    event.preventDefault();
    choose('');
  });
}

let refusesClientCertificates = false;

/** Sends hosts no client certificate. Electron would send the first one of the store, which may identify the user. */
function refuseRemoteClientCertificates(): void {
  if (refusesClientCertificates) return;
  refusesClientCertificates = true;
  app.on('select-client-certificate', (event, contents, _url, _certificates, choose) => {
    if (!contents || !isRemoteContents(contents)) return;
    event.preventDefault();
    choose();
  });
}
