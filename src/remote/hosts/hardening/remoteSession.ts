import { app, type Session, type WebContents } from 'electron';
import { certFingerprint256 } from '../../../util/lsTrust.ts';
import { unexpected } from '../../../util/unexpected.ts';
import { isRemoteContents, markRemoteSession, remoteBackendOf } from '../../../windows/backends.ts';
import { removeSessionPreloads } from '../../../windows/sessionPreloads.ts';
import { isOwnMicrophoneCheck, isOwnMicrophoneRequest } from './microphone.ts';
import { shouldBlockRemoteRequest } from './requestFilter.ts';

/** What a host's session must know of the host's present state. Asked afresh for each decision. */
interface RemoteSessionPolicy {
  /** The origin of the host's page; none while the host isn't connected. */
  allowedOrigin(): string | undefined;
  /** Fingerprint of the certificate that the host's server has, if that is known. */
  certificate(): string | undefined;
  onBlocked(url: string): void;
  /** Asks the user whether the page's host may use the microphone. */
  askMicrophone(contents: WebContents): Promise<boolean>;
  microphoneRefused(): boolean;
}

const ALWAYS_ALLOWED_PERMISSIONS: readonly string[] = ['clipboard-sanitized-write', 'fullscreen'];

/** The latest policy of each session. */
const policies = new WeakMap<Session, RemoteSessionPolicy>();

/**
 * Confines the pages that a host serves to that host, before there are any: they reach neither this
 * computer's network nor its devices. A later call only brings a new policy.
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
  trustServerCertificate(session, current);
  decidePermissions(session, current);
  refuseDevices(session);
}

/**
 * The host's server signs for itself. Once ssh has ended, anybody on this computer may take its port, and the
 * engine repeats there what was under way: so only the certificate counts that was seen at the connect. As the
 * engine remembers each verdict for a while, it must hold without a connection, too.
 */
function trustServerCertificate(session: Session, policy: () => RemoteSessionPolicy): void {
  const [ACCEPT, REFUSE, AS_THE_ENGINE] = [0, -2, -3];
  session.setCertificateVerifyProc(({ hostname, certificate }, callback) => {
    if (hostname !== '127.0.0.1') return callback(AS_THE_ENGINE);
    const expected = policy().certificate();
    const isExpected = !expected || certFingerprint256(certificate.data) === expected;
    callback(isExpected ? ACCEPT : REFUSE);
  });
}

function filterRequests(session: Session, policy: () => RemoteSessionPolicy): void {
  session.webRequest.onBeforeRequest(({ url }, answer) => {
    let cancel = true;
    try {
      cancel = shouldBlockRemoteRequest(url, policy().allowedOrigin());
      if (cancel) policy().onBlocked(url);
    } catch (error) {
      // A request that can't be judged isn't sent, and one that can't be reported is judged all the same.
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
    // While the user was asked, the window may have closed and its host have changed.
    return isOwnRequest(request);
  };
  session.setPermissionRequestHandler((...request) => {
    const answer = request[2];
    decide(request).then(answer, (error) => {
      unexpected(error);
      answer(false);
    });
  });

  // The page looks here before it asks, so the microphone counts as allowed until the user refuses.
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

/** The engine would send the first certificate of the store, perhaps one that names this computer. */
function refuseRemoteClientCertificates(): void {
  if (refusesClientCertificates) return;
  refusesClientCertificates = true;
  app.on('select-client-certificate', (event, contents, _url, _certificates, choose) => {
    if (!contents || !isRemoteContents(contents)) return;
    event.preventDefault();
    choose();
  });
}
