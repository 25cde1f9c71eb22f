import type { ExternalLaunchDispatcher } from './externalLaunch.ts';
import type { GuestUserActivationTracker } from './userActivation.ts';

export interface ExternalAuthGateOptions {
  userActivation: GuestUserActivationTracker;
  isAgentControlled(): boolean;
  maybeOpenExternal: ExternalLaunchDispatcher;
  now(): number;
  /** The first navigation needs no click, as for a popup that the user has just clicked to open. */
  allowInitialNavigation?: boolean;
}

/** Decides whether a sign-in that a page leads to may go on in the system browser. */
export class ExternalAuthNavigationGate {
  readonly #options: ExternalAuthGateOptions;
  /** Whether a redirect of the current navigation may open a sign-in in the system browser. */
  #inFlightAllowed: boolean;
  #initialAllowanceRemaining: boolean;

  constructor(options: ExternalAuthGateOptions) {
    this.#options = options;
    this.#inFlightAllowed = options.allowInitialNavigation ?? false;
    this.#initialAllowanceRemaining = this.#inFlightAllowed;
  }

  /** A navigation without an initiator was begun by the application, or by the user in the address bar. */
  onMainFrameNavigationStarted(hasInitiator: boolean): void {
    const { isAgentControlled, userActivation, now } = this.#options;
    this.#inFlightAllowed =
      !hasInitiator ||
      isAgentControlled() ||
      userActivation.hasRecentActivation(now()) ||
      this.#initialAllowanceRemaining;
  }

  /** Called when the page may navigate, which uses up the click that led there. */
  onWillNavigateAllowed(): void {
    const { isAgent, isActivated } = this.#judge(this.#options.now());
    this.#inFlightAllowed = isAgent || isActivated || this.#initialAllowanceRemaining;
    this.#initialAllowanceRemaining = false;
    if (isActivated && !isAgent) this.#options.userActivation.clear();
  }

  onInFlightReset(): void {
    this.#inFlightAllowed = false;
  }

  onCommittedRealNavigation(): void {
    this.#inFlightAllowed = false;
    this.#initialAllowanceRemaining = false;
  }

  /** The caller has cancelled the navigation already. True when the system browser was called. */
  handleExternalOnlyAuthNavigation(url: string, { isRedirect }: { isRedirect: boolean }): boolean {
    const { userActivation, maybeOpenExternal, now } = this.#options;
    const time = now();
    const { isAgent, isActivated } = this.#judge(time);
    // A redirect is judged by how its navigation began, not by what was clicked meanwhile.
    const isAuthorised =
      isAgent ||
      (isRedirect ? this.#inFlightAllowed : isActivated || this.#initialAllowanceRemaining);
    if (!isRedirect || this.#inFlightAllowed) this.#initialAllowanceRemaining = false;
    this.#inFlightAllowed = false;
    if (!isAuthorised) return false;
    if (isActivated && !isAgent) userActivation.clear();
    return maybeOpenExternal(url, time);
  }

  #judge(time: number) {
    const { isAgentControlled, userActivation } = this.#options;
    return {
      isAgent: isAgentControlled(),
      isActivated: userActivation.hasRecentActivation(time),
    };
  }
}
