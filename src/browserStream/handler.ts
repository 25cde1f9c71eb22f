import { createHash } from 'node:crypto';
import { hostname } from 'node:os';
import { create } from '@bufbuild/protobuf';
import { app, type WebContents } from 'electron';
import type { ActuatorClient } from '../actuator/client.ts';
import type {
  ActuatorHandler,
  HelloResult,
  IncomingRequest,
  Registration,
  RequestContext,
} from '../actuator/contract.ts';
import {
  BrowserViewerHelloSchema,
  BrowserViewerRequestSchema,
  BrowserViewerResultSchema,
} from '../actuator/proto/gen/browser_viewer_pb.js';
import { lifecycle } from '../util/lifecycle.ts';
import { onHubWindowFocusChange } from '../windows/registry.ts';
import { isBrowserStreamSession } from './capture/captureSession.ts';
import { CaptureWindowManager } from './capture/captureWindowManager.ts';
import { createBrowserViewerErrorResult, failed } from './refusal.ts';
import { BrowserViewerTabDriver } from './tabs/tabDriver.ts';
import { BrowserViewerTabSnapshotController, type TabServices } from './tabs/tabSnapshot.ts';
import { ViewerRequests } from './viewerRequests.ts';
import { MAX_BROWSER_VIEWER_SESSIONS, ViewerSessions } from './viewerSessions.ts';
import { sanitizeControlFreeUtf8 } from './wire/wireText.ts';

const MAX_HOST_LABEL_BYTES = 256;
const MAX_BROWSER_VIEWER_HOST_LABEL_RUNES = 64;

interface BrowserViewerOptions extends TabServices {
  client: ActuatorClient;
  now?: () => number;
}

/**
 * Lets remote viewers see and control the tabs that agents use. Their requests come by way of the language
 * server, with which this is registered only while a local Hub window is open.
 */
export class BrowserViewerHandler
  implements
    ActuatorHandler<
      typeof BrowserViewerHelloSchema,
      typeof BrowserViewerRequestSchema,
      typeof BrowserViewerResultSchema
    >
{
  readonly actuatorType = 'browser_viewer';
  readonly actuatorTypeVersion = 1;
  readonly actuatorId: string;
  readonly schemas = {
    hello: BrowserViewerHelloSchema,
    request: BrowserViewerRequestSchema,
    result: BrowserViewerResultSchema,
  };

  readonly #snapshot: BrowserViewerTabSnapshotController;
  readonly #sessions: ViewerSessions;
  readonly #capture: CaptureWindowManager;
  readonly #requests: ViewerRequests;
  readonly #registration: Registration;
  readonly #unsubscribers: (() => void)[];
  #isSubscribed = true;
  #isDisposed = false;

  constructor({ client, now = Date.now, ...services }: BrowserViewerOptions) {
    const host = createHash('sha256').update(hostname() || 'local');
    this.actuatorId = `browser-viewer-${host.digest('hex').slice(0, 8)}`;
    const snapshot = new BrowserViewerTabSnapshotController(services);
    const driver = new BrowserViewerTabDriver(services, snapshot);
    const sessions = new ViewerSessions(services, snapshot, now);
    const capture = new CaptureWindowManager();
    const requireHost = () => {
      if (!this.#hasHost()) throw noHost();
    };
    this.#snapshot = snapshot;
    this.#sessions = sessions;
    this.#capture = capture;
    this.#requests = new ViewerRequests({ snapshot, driver, sessions, capture, now, requireHost });
    const { registry } = services;
    // The event comes before the new page's window is registered.
    const onPage = (_event: unknown, page: WebContents) => {
      if (!isBrowserStreamSession(page.session)) setImmediate(() => this.syncHostPresence());
    };
    app.on('web-contents-created', onPage);
    this.#unsubscribers = [
      () => app.off('web-contents-created', onPage),
      onHubWindowFocusChange(() => this.syncHostPresence()),
      registry.onRemoteControlRevoked((tabKey) => sessions.revokeControl(tabKey)),
      registry.onRemoteStreamDisconnectRequested((tabKey) => sessions.disconnectTab(tabKey)),
    ];
    this.#registration = client.register(this);
    this.syncHostPresence();
  }

  hello(): HelloResult<typeof BrowserViewerHelloSchema> {
    const label = sanitizeControlFreeUtf8(hostname() || app.getName(), MAX_HOST_LABEL_BYTES);
    const hello = create(BrowserViewerHelloSchema, {
      maxSessions: MAX_BROWSER_VIEWER_SESSIONS,
      videoCodecs: ['H264', 'VP8'],
      hostLabel: [...label].slice(0, MAX_BROWSER_VIEWER_HOST_LABEL_RUNES).join(''),
      supportsWebrtc: true,
      supportsFrameRead: true,
    });
    return { hello, conversationIds: [] };
  }

  /** Answers a viewer's request. Viewers get a result for failures, too, with an error in it. */
  async onRequest(
    { rootConversationId, payload }: IncomingRequest<typeof BrowserViewerRequestSchema>,
    context: RequestContext<typeof BrowserViewerResultSchema>,
  ): Promise<void> {
    const { sessionId } = payload;
    const caller = { rootId: rootConversationId, sessionId, isAbandoned: () => context.abandoned };
    const answer = await this.#requests
      .answer(caller, payload)
      .catch((error) => ({ blobs: [], ...createBrowserViewerErrorResult(error) }));
    const { blobs, ...result } = answer;
    await context.fulfill(create(BrowserViewerResultSchema, result), blobs);
  }

  /** Viewers couldn't renew their sessions without the stream of requests. */
  onStreamLost(): void {
    this.#sessions.endAll(failed('Reset while opening'));
  }

  /**
   * Registers with the language server when the first local Hub window opens, and leaves with the last one.
   */
  syncHostPresence(): void {
    const hasHost = this.#hasHost();
    // At the quit the client unsubscribes all its handlers itself.
    if (this.#isDisposed || lifecycle.isQuitting || hasHost === this.#isSubscribed) return;
    this.#isSubscribed = hasHost;
    if (hasHost) this.#registration.resubscribe();
    else void this.#leave();
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    for (const unsubscribe of this.#unsubscribers) unsubscribe();
    await this.#leave();
  }

  #leave(): Promise<void> {
    this.#sessions.endAll(noHost());
    // The hidden capture window would keep the application running after its last window has closed.
    this.#capture.dispose();
    return this.#registration.unsubscribe();
  }

  #hasHost(): boolean {
    return !this.#isDisposed && this.#snapshot.hasBrowserHost();
  }
}

const noHost = () => failed('No open local browser host');
