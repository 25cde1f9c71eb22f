import type { ExternalLaunchDispatcher } from './externalLaunch.ts';
import type { GuestUserActivationTracker } from './userActivation.ts';

export interface ExternalAuthGateOptions {
  userActivation: GuestUserActivationTracker;
  isAgentControlled(): boolean;
  maybeOpenExternal: ExternalLaunchDispatcher;
  now(): number;
  /** The first navigation needs no input: somebody already clicked to have this page. */
  allowInitialNavigation?: boolean;
}

/** Decides whether a sign-in that a page leads to may go on in the system browser. */
export class ExternalAuthNavigationGate {
  readonly #options: ExternalAuthGateOptions;
  /** The navigation under way began in a way that lets its redirects end in a sign-in. */
  #inFlightAllowed: boolean;
  #initialAllowanceRemaining: boolean;

  constructor(options: ExternalAuthGateOptions) {
    this.#options = options;
    this.#inFlightAllowed = options.allowInitialNavigation ?? false;
    this.#initialAllowanceRemaining = this.#inFlightAllowed;
  }

  /** Without an initiator the application itself, or the user at the address bar, began it. */
  onMainFrameNavigationStarted(hasInitiator: boolean): void {
    const { isAgentControlled, userActivation, now } = this.#options;
    this.#inFlightAllowed =
      !hasInitiator ||
      isAgentControlled() ||
      userActivation.hasRecentActivation(now()) ||
      this.#initialAllowanceRemaining;
  }

  /** The page was allowed to leave, which spends the click that led there. */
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
