import { app, type WebContents } from 'electron';
import { isActorId } from '../desktopHost/viewers/viewerProtocol.ts';
import { getActiveLsPort } from '../languageServer/endpoint.ts';
import { DEV_URL } from '../util/runMode.ts';
import { getHubWebContents, getLocalHubPageWindows } from '../windows/registry.ts';
import { isHubPage, isHubUiUrl, showsHub } from './hubPages.ts';

const MAX_ACTIVE_AGENT_IDS = 32;
/** The WebRTC policy by which peers learn no local address of this computer. */
const RESTRICTED = 'default_public_interface_only';

/**
 * The pages that may watch agents at work: Hub pages, as long as they show the Hub. They get the video over
 * loopback, which no other page may use for WebRTC.
 */
export class PreviewViewers {
  readonly #devUrl: string | undefined;
  #isActive = false;
  #activeAgents: readonly string[] = [];

  /** To be called before Electron is ready, since the engine takes no switches after that. */
  constructor({ devUrl = DEV_URL }: { devUrl?: string | undefined } = {}) {
    this.#devUrl = devUrl;
    app.commandLine.appendSwitch('allow-loopback-in-peer-connection');
    app.on('web-contents-created', (_event, contents) => this.#restrict(contents));
  }

  /** Whether some agent is at work. */
  get isActive(): boolean {
    return this.#isActive;
  }

  get activeAgents(): readonly string[] {
    return this.#activeAgents;
  }

  isViewer(contents: WebContents): boolean {
    return showsHub(contents, this.#devUrl);
  }

  /** Sets the WebRTC policy that fits what the page shows now. */
  applyPolicy(contents: WebContents): void {
    if (!isHubPage(contents)) return;
    contents.setWebRTCIPHandlingPolicy(this.isViewer(contents) ? 'default' : RESTRICTED);
  }

  setActive(isActive: boolean): void {
    if (isActive === this.#isActive) return;
    this.#isActive = isActive;
    this.#push('computer-preview:active', isActive);
  }

  setActiveAgents(ids: readonly string[]): void {
    const agents = [...new Set(ids.filter(isActorId))].sort().slice(0, MAX_ACTIVE_AGENT_IDS);
    if (agents.join(' ') === this.#activeAgents.join(' ')) return;
    this.#activeAgents = agents;
    this.#push('computer-preview:active-agents', agents);
  }

  #restrict(contents: WebContents): void {
    // Code that makes a page for WebRTC, such as the capture window, sets another policy right after this.
    contents.setWebRTCIPHandlingPolicy(RESTRICTED);
    contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument || !isHubPage(contents)) return;
      // The start only takes the right away. It is given once the page has arrived, which may never happen.
      if (!isHubUiUrl(url, getActiveLsPort(), this.#devUrl))
        contents.setWebRTCIPHandlingPolicy(RESTRICTED);
    });
    contents.on('did-navigate', () => this.applyPolicy(contents));
    contents.on('did-stop-loading', () => this.applyPolicy(contents));
  }

  #push(channel: string, value: unknown): void {
    for (const window of getLocalHubPageWindows()) {
      const contents = getHubWebContents(window);
      if (contents && this.isViewer(contents)) contents.send(channel, value);
    }
  }
}
