import { randomUUID, type X509Certificate } from 'node:crypto';
import { isIP } from 'node:net';
import { connect } from 'node:tls';
import type { BrowserContext } from '../engine/engine.ts';
import { customSchemes } from '../engine/schemeAddresses.ts';
import { Offered, offer } from '../offered.ts';
import { netErrorCode } from '../page/netErrors.ts';
import { runningEngine } from '../state.ts';
import { Schemes } from './schemes.ts';

type Offers = Pick<
  Electron.Session,
  | 'storagePath'
  | 'protocol'
  | 'isPersistent'
  | 'setCertificateVerifyProc'
  | 'closeAllConnections'
  | 'registerPreloadScript'
  | 'getPreloadScripts'
>;
type VerifyProc = Parameters<Electron.Session['setCertificateVerifyProc']>[0];

const ACCEPT = 0;

/** One browsing session: a browser context of Chromium, the default one being Chromium's own. */
export class Session extends Offered implements Offers {
  readonly partition: string;
  readonly protocol = new Schemes() as Schemes & Electron.Protocol;
  #verify: VerifyProc = null;
  #context: Promise<BrowserContext> | undefined;
  #preloadScripts: Electron.PreloadScript[] = [];

  constructor(partition: string) {
    super();
    this.partition = partition;
  }

  get storagePath(): string | null {
    return null;
  }

  isPersistent(): boolean {
    return this.partition === '' || this.partition.startsWith('persist:');
  }

  setCertificateVerifyProc(proc: VerifyProc): void {
    this.#verify = proc;
  }

  async closeAllConnections(): Promise<void> {
    const { forwarder } = await Session.contextOf(this);
    forwarder.closeAllConnections();
  }

  /** Counts for the pages made from now on. */
  registerPreloadScript(script: Electron.PreloadScriptRegistration): string {
    const id = script.id ?? randomUUID();
    this.#preloadScripts.push({ ...script, id });
    return id;
  }
  getPreloadScripts(): Electron.PreloadScript[] {
    return [...this.#preloadScripts];
  }

  /** Chromium's context for the session's pages, made when the first of them needs it. */
  static contextOf(session: Session): Promise<BrowserContext> {
    session.#context ??= session.#createContext();
    return session.#context;
  }

  async #createContext(): Promise<BrowserContext> {
    const engine = runningEngine();
    const context = this.partition ? await engine.createContext() : engine.defaultContext;
    context.judge = (request) => Schemes.answer(this.protocol, request);
    return context;
  }

  /** Whether a server whose certificate Chromium refused may be used all the same. */
  static async trusts(session: Session, url: string, error: string): Promise<boolean> {
    const verify = session.#verify;
    if (!verify) return false;
    const { hostname, port } = new URL(url);
    const certificate = await readCertificate(hostname, Number(port) || 443).catch(() => undefined);
    if (!certificate) return false;
    const errorCode = netErrorCode(error.replace(/^net::/, ''));
    return new Promise((resolve) => {
      verify(
        {
          hostname,
          certificate,
          validatedCertificate: certificate,
          isIssuedByKnownRoot: false,
          verificationResult: error,
          errorCode,
        },
        (verdict) => resolve(verdict === ACCEPT),
      );
    });
  }
}

/** Chromium doesn't show a certificate before it was accepted, so a handshake of our own reads it. */
function readCertificate(hostname: string, port: number): Promise<Electron.Certificate> {
  const host = hostname.replace(/^\[|\]$/g, '');
  return new Promise((resolve, reject) => {
    const servername = isIP(host) ? '' : host;
    const socket = connect({ host, port, servername, rejectUnauthorized: false, timeout: 5_000 });
    socket.once('error', reject);
    socket.once('timeout', () => socket.destroy(new Error('No answer')));
    socket.once('secureConnect', () => {
      const certificate = socket.getPeerX509Certificate();
      socket.destroy();
      if (certificate) resolve(describe(certificate));
      else reject(new Error('The server showed no certificate'));
    });
  });
}

function describe(certificate: X509Certificate): Electron.Certificate {
  const { subject, issuer, serialNumber, fingerprint256, validFromDate, validToDate } = certificate;
  const hash = Buffer.from(fingerprint256.replaceAll(':', ''), 'hex').toString('base64');
  return {
    data: certificate.toString(),
    fingerprint: `sha256/${hash}`,
    serialNumber,
    subjectName: commonName(subject),
    issuerName: commonName(issuer),
    subject: principal(subject),
    issuer: principal(issuer),
    issuerCert: undefined as unknown as Electron.Certificate,
    validStart: validFromDate.getTime() / 1000,
    validExpiry: validToDate.getTime() / 1000,
  };
}

const commonName = (name: string) => /^CN=(.*)$/m.exec(name)?.[1] ?? '';

function principal(name: string): Electron.CertificatePrincipal {
  return {
    commonName: commonName(name),
    organizations: [],
    organizationUnits: [],
    country: '',
    state: '',
    locality: '',
  };
}

const sessions = new Map<string, Session>();
let onCreated: (session: Session) => void = () => {};

/** The application hears of a session inside the very call that first asks for it. */
export function whenSessionCreated(listener: (session: Session) => void): void {
  onCreated = listener;
}

export function sessionFor(partition: string): Session {
  const known = sessions.get(partition);
  if (known) return known;
  const created = new Session(partition);
  sessions.set(partition, created);
  onCreated(created);
  return created;
}

export const session = offer('session', {
  get defaultSession() {
    return sessionFor('');
  },
  fromPartition: (partition: string) => sessionFor(partition),
});

/** The default session's schemes, and the place to declare them. */
export const protocol = offer('protocol', {
  registerSchemesAsPrivileged(schemes: Electron.CustomScheme[]) {
    for (const { scheme } of schemes) customSchemes.add(scheme);
  },
  handle: (...args: Parameters<Schemes['handle']>) => sessionFor('').protocol.handle(...args),
  unhandle: (scheme: string) => sessionFor('').protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => sessionFor('').protocol.isProtocolHandled(scheme),
});
