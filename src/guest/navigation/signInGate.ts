import type { ExternalLaunchDispatcher } from './externalLaunch.ts';
import type { GuestUserActivationTracker } from './userActivation.ts';

export interface ExternalAuthGateOptions {
  userActivation: GuestUserActivationTracker;
  isAgentControlled(): boolean;
  maybeOpenExternal: ExternalLaunchDispatcher;
  now(): number;
  /** The first navigation needs no input: a popup was already asked for with one. */
  allowInitialNavigation?: boolean;
}

/** Decides whether a sign-in that a page leads to may go on in the system browser. */
export interface ExternalAuthNavigationGate {
  onMainFrameNavigationStarted(hasInitiator: boolean): void;
  onWillNavigateAllowed(): void;
  onInFlightReset(): void;
  onCommittedRealNavigation(): void;
  /** The caller has cancelled the navigation already. True when the system browser was called. */
  handleExternalOnlyAuthNavigation(url: string, options: { isRedirect: boolean }): boolean;
}

export function createExternalAuthNavigationGate(
  _options: ExternalAuthGateOptions,
): ExternalAuthNavigationGate {
  return {
    onMainFrameNavigationStarted() {},
    onWillNavigateAllowed() {},
    onInFlightReset() {},
    onCommittedRealNavigation() {},
    handleExternalOnlyAuthNavigation: () => false,
  };
}
