/*
 * Gathers what a batch did and saw into one protobuf message that starts out successful. Outcomes
 * are added in turn, and a failure overwrites the message's status while the results and images
 * gathered so far stay. The screenshot's bytes are kept beside the message in a separate blob, so
 * blob and size are written together and cleared together. Hiding the desktop builds on that
 * clearing and also empties the tree and the focused app.
 */
import { create } from '@bufbuild/protobuf';
import type { BlobInit } from '../actuator/contract.ts';
import {
  type ComputerActionResult,
  type ComputerResult,
  ComputerResultSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { truncateUtf8 } from '../util/utf8.ts';
import type {
  SurfaceCapture,
  SurfaceDisplay,
  SurfaceFocusedApp,
  SurfaceImage,
  SurfaceWindowCapture,
} from './driver/contract.ts';
import { failure } from './errors.ts';
import { MAX_AX_SNAPSHOT_BYTES, MAX_OFF_DISPLAY_BYTES } from './limits.ts';
import {
  setFocused,
  toProtoBrowserPages,
  toProtoGeometry,
  toProtoWindowGeometry,
  truncateSnapshot,
} from './wire.ts';

/** Builds the result of a batch for the language server. */
export class BatchResult {
  readonly message: ComputerResult = create(ComputerResultSchema, { ok: true });
  /** The latest screenshot, whose size is in the message. */
  frame: BlobInit | undefined;
  /** The latest accessibility tree isn't complete. */
  isTreeCut = false;

  get showsWindow(): boolean {
    return this.message.windowGeometry !== undefined;
  }

  get namesFocusedApp(): boolean {
    return this.message.focusedAppName !== '' || this.message.focusedBundleId !== '';
  }

  /** Without `errorCode` the text must begin with the code. */
  fail(error: string, errorCode?: string): void {
    // Assigns in place, so the listed results and the count of completed actions survive a
    // failure.
    Object.assign(this.message, failure(error, errorCode));
  }

  /**
   * A failed outcome is listed too, but not counted: two successes and a failure give three
   * results and a `completedActions` of 2. The batch then carries the failed action's error.
   */
  add(outcome: ComputerActionResult): void {
    this.message.results.push(outcome);
    if (outcome.ok) this.message.completedActions++;
    else this.fail(outcome.error, outcome.errorCode);
  }

  showTree({ text, truncated }: { text: string; truncated: boolean }): void {
    this.message.axSnapshotText = truncateSnapshot(text, MAX_AX_SNAPSHOT_BYTES);
    // A text that was cut here differs from the one that came in, so the comparison catches a cut
    // that the surface didn't report.
    this.isTreeCut = truncated || this.message.axSnapshotText !== text;
  }

  showWindow(app: string, capture: SurfaceWindowCapture): void {
    this.#show('window_screenshot', capture);
    this.message.windowGeometry = toProtoWindowGeometry(app, capture.targetWindow);
  }

  showDisplay(capture: SurfaceCapture, mainDisplay: SurfaceDisplay): void {
    this.#show('screenshot', capture);
    this.message.geometry = toProtoGeometry(capture.display ?? mainDisplay);
    const { windowOffDisplay } = capture;
    // An earlier failure keeps its place, since `fail` would overwrite its error and code.
    if (!windowOffDisplay || !this.message.ok) return;
    this.fail(truncateUtf8(windowOffDisplay, MAX_OFF_DISPLAY_BYTES), 'WINDOW_OFF_DISPLAY');
  }

  showFocused(focused: SurfaceFocusedApp): void {
    setFocused(this.message, focused);
  }

  /**
   * Size, window and pages describe the frame, so they must go with it; `showsWindow` turns false
   * as well. The batch's status and the accessibility text stay.
   */
  dropFrame(): void {
    this.frame = undefined;
    this.message.screenshotWidthPx = 0;
    this.message.screenshotHeightPx = 0;
    this.message.windowGeometry = undefined;
    this.message.browserPages = [];
  }

  /** Removes all that shows the user's desktop. The display's size stays. */
  hideDesktop(): void {
    this.dropFrame();
    this.message.axSnapshotText = '';
    setFocused(this.message, { appName: '', appId: '', pid: 0, windowTitle: '' });
  }

  #show(name: string, { png, widthPx, heightPx, browserPages }: SurfaceImage): void {
    this.frame = { name, mimeType: 'image/png', data: png, widthPx, heightPx };
    this.message.screenshotWidthPx = widthPx;
    this.message.screenshotHeightPx = heightPx;
    this.message.browserPages = toProtoBrowserPages(browserPages);
  }
}
