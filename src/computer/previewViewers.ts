import { app, type WebContents } from 'electron';
import { isActorId } from '../desktopHost/viewers/viewerProtocol.ts';
import { getActiveLsPort } from '../languageServer/endpoint.ts';
import { DEV_URL } from '../util/runMode.ts';
import { getHubWebContents, getLocalHubPageWindows } from '../windows/registry.ts';
import { isHubPage, isHubUiUrl, showsHub } from './hubPages.ts';

const MAX_ACTIVE_AGENT_IDS = 32;
/** Peers learn no address of this machine or its network. */
const RESTRICTED = 'default_public_interface_only';

/**
 * The pages that may watch agents at work: Hub pages, as long as they show the Hub. The preview reaches them
 * over loopback, which no other page may use for connections to peers.
 */
export class PreviewViewers {
  readonly #devUrl: string | undefined;
  #isActive = false;
  #activeAgents: readonly string[] = [];

  /** Before the shell is ready: later the engine takes no switch. */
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

  /** Gives the page the rights that belong to what it shows now. */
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
    // Whoever makes a page for a purpose of its own may say otherwise right after.
    contents.setWebRTCIPHandlingPolicy(RESTRICTED);
    contents.on('did-start-navigation', ({ url, isMainFrame, isSameDocument }) => {
      if (!isMainFrame || isSameDocument || !isHubPage(contents)) return;
      // It may never arrive, so a start gives nothing. What the page shows in the end decides.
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
