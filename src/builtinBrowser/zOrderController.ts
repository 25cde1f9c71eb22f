import {
  type GuestDialogController,
  guestDialogController,
} from '../guest/dialogs/guestDialogController.ts';
import {
  type GuestFileChooserController,
  guestFileChooserController,
} from '../guest/files/guestFileChooserController.ts';
import type { HubWindow } from '../windows/registry.ts';
import type { WcvBrowserRegistry } from './browserRegistry.ts';
import { methodsOf } from './methodsOf.ts';
import * as capture from './stack/capture.ts';
import type { WindowCatcher } from './stack/catcher.ts';
import * as catcherHover from './stack/catcherHover.ts';
import * as elevationBlockers from './stack/elevationBlockers.ts';
import * as emulation from './stack/emulation.ts';
import * as focusGrants from './stack/focusGrants.ts';
import * as guestHooks from './stack/guestHooks.ts';
import * as layering from './stack/layering.ts';
import * as navigation from './stack/navigation.ts';
import * as pinch from './stack/pinch.ts';
import * as popupSuppression from './stack/popupSuppression.ts';
import * as protocolInput from './stack/protocolInput.ts';
import * as protocolSession from './stack/protocolSession.ts';
import * as tabRecords from './stack/tabRecords.ts';
import * as viewportOverride from './stack/viewportOverride.ts';
import * as windowHooks from './stack/windowHooks.ts';
import type { WcvViewportOverride, WcvZOrderTabRecord } from './stack/zOrderState.ts';

export interface WcvZOrderControllerOptions {
  /** How long a page may take to answer before its input comes. */
  pageEnableTimeoutMs: number;
  /** How long a pinch may take before the next one may come. */
  pinchTimeoutMs: number;
  fileChooserController: GuestFileChooserController;
}

/**
 * Decides of each tab whether it lies above or below its Hub page, and so who gets the user's input;
 * and gives tabs the input of those who can't reach them natively. It never makes or ends a tab: it
 * reads the registry's records in place. What it can do stands in the modules below.
 */
export class WcvZOrderController extends methodsOf(
  tabRecords,
  layering,
  windowHooks,
  focusGrants,
  elevationBlockers,
  protocolSession,
  protocolInput,
  pinch,
  navigation,
  capture,
  popupSuppression,
  emulation,
  viewportOverride,
  guestHooks,
  catcherHover,
) {
  readonly registry: WcvBrowserRegistry;
  readonly dialogController: GuestDialogController;
  readonly fileChooserController: GuestFileChooserController;
  readonly pageEnableTimeoutMs: number;
  readonly pinchTimeoutMs: number;

  readonly tabStates = new Map<string, WcvZOrderTabRecord>();
  readonly viewportOverrides = new Map<string, WcvViewportOverride>();

  /** Windows where something of the Hub page covers everything. */
  readonly windowPortalOpen = new WeakMap<HubWindow, boolean>();
  /** Windows whose Hub view makes room for a tab in fullscreen. */
  readonly windowHubHiddenForFullscreen = new Set<HubWindow>();
  readonly catchers = new Map<HubWindow, WindowCatcher>();

  readonly trackedWindows = new WeakSet<HubWindow>();
  /** Undo everything that the controller has subscribed to. */
  readonly disposers = new Set<() => void>();
  disposed = false;

  constructor(
    registry: WcvBrowserRegistry,
    dialogController = guestDialogController,
    options: Partial<WcvZOrderControllerOptions> = {},
  ) {
    super();
    this.registry = registry;
    this.dialogController = dialogController;
    this.pageEnableTimeoutMs = options.pageEnableTimeoutMs ?? 1500;
    this.pinchTimeoutMs = options.pinchTimeoutMs ?? 250;
    this.fileChooserController = options.fileChooserController ?? guestFileChooserController;
    this.followRegistry();
  }
}
