/** Turns the surface's records into protocol messages, each field within its limit. */
import { create } from '@bufbuild/protobuf';
import {
  type ComputerBrowserPage,
  ComputerBrowserPageSchema,
  type ComputerGeometry,
  ComputerGeometrySchema,
  type ComputerHello,
  ComputerHelloSchema,
  ComputerPageVerdict,
  type ComputerRect,
  ComputerRectSchema,
  type ComputerResult,
  type ComputerWindowGeometry,
  ComputerWindowGeometrySchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { truncateUtf8, utf8Length } from '../util/utf8.ts';
import type {
  SurfaceDescription,
  SurfaceDisplay,
  SurfaceFocusedApp,
  SurfacePageReport,
  SurfaceRect,
  SurfaceWindow,
} from './driver/contract.ts';
import {
  MAX_APP_ID_BYTES,
  MAX_BROWSER_PAGES,
  MAX_FOCUSED_BYTES,
  MAX_HOST_BYTES,
  MAX_TITLE_BYTES,
  MAX_URL_BYTES,
  MAX_VERSION_BYTES,
} from './limits.ts';

export const AX_SNAPSHOT_TRUNCATED_NOTICE =
  '[AX snapshot truncated at 32 KiB: later elements were omitted; snapshot one window (window_id) to see them]';

export function buildHello(
  { mainDisplay, permissions, osVersion = '', executorVersion = '' }: SurfaceDescription,
  level: number,
  concurrentAgents = false,
): ComputerHello {
  return create(ComputerHelloSchema, {
    appConfinementVersion: level,
    concurrentAgents,
    mainDisplay: toProtoGeometry(mainDisplay),
    grants: {
      accessibility: permissions.accessibility,
      screenRecording: permissions.screenCapture,
    },
    osVersion: truncateUtf8(osVersion, MAX_VERSION_BYTES),
    helperVersion: truncateUtf8(executorVersion, MAX_VERSION_BYTES),
  });
}

/** A text that changes with every value of the Hello. */
export function advertKey(
  { mainDisplay: display, permissions, osVersion, executorVersion }: SurfaceDescription,
  level: number,
  concurrentAgents = false,
): string {
  const { displayId, widthPoints, heightPoints, widthPixels, heightPixels, scaleFactor } = display;
  return [
    displayId,
    `${widthPoints}x${heightPoints}`,
    `${widthPixels}x${heightPixels}`,
    scaleFactor,
    permissions.accessibility,
    permissions.screenCapture,
    level,
    osVersion,
    executorVersion,
    concurrentAgents,
  ].join('|');
}

export function toProtoGeometry(display: SurfaceDisplay): ComputerGeometry {
  const { displayId, widthPoints, heightPoints, widthPixels, heightPixels, scaleFactor } = display;
  return create(ComputerGeometrySchema, {
    displayId,
    widthPoints,
    heightPoints,
    widthPixels,
    heightPixels,
    scaleFactor,
  });
}

const PAGE_VERDICTS: ReadonlyMap<string, ComputerPageVerdict> = new Map([
  ['allowed', ComputerPageVerdict.ALLOWED],
  ['neutral', ComputerPageVerdict.NEUTRAL],
  ['needs_permission', ComputerPageVerdict.NEEDS_PERMISSION],
  ['unreadable', ComputerPageVerdict.UNREADABLE],
  ['policy_blocked', ComputerPageVerdict.POLICY_BLOCKED],
]);

const toPageVerdict = (word: string): ComputerPageVerdict =>
  PAGE_VERDICTS.get(word) ?? ComputerPageVerdict.UNSPECIFIED;

export function toProtoBrowserPages(
  pages: readonly SurfacePageReport[] = [],
): ComputerBrowserPage[] {
  return pages.slice(0, MAX_BROWSER_PAGES).map(({ appId, host, url, verdict, redacted }) =>
    create(ComputerBrowserPageSchema, {
      bundleId: truncateUtf8(appId, MAX_APP_ID_BYTES),
      host: truncateUtf8(host, MAX_HOST_BYTES),
      url: truncateUtf8(url, MAX_URL_BYTES),
      verdict: toPageVerdict(verdict),
      redacted: redacted === true,
    }),
  );
}

export function setFocused(result: ComputerResult, focused: SurfaceFocusedApp | undefined): void {
  if (!focused) return;
  result.focusedAppName = truncateUtf8(focused.appName, MAX_FOCUSED_BYTES);
  result.focusedBundleId = truncateUtf8(focused.appId, MAX_FOCUSED_BYTES);
  result.focusedPid = focused.pid || 0;
  result.focusedWindowTitle = truncateUtf8(focused.windowTitle, MAX_TITLE_BYTES);
}

export function toProtoRect({ x, y, width, height }: SurfaceRect): ComputerRect {
  return create(ComputerRectSchema, {
    xPoints: x || 0,
    yPoints: y || 0,
    widthPoints: width || 0,
    heightPoints: height || 0,
  });
}

export function toProtoWindowGeometry(
  appId: string,
  window: SurfaceWindow,
): ComputerWindowGeometry {
  const { windowId, widthPoints, heightPoints, scaleFactor } = window;
  return create(ComputerWindowGeometrySchema, {
    windowId,
    bundleId: truncateUtf8(appId, MAX_APP_ID_BYTES),
    widthPoints,
    heightPoints,
    scaleFactor,
  });
}

/** Cuts between lines: half a ref such as `s1:e123` could name another element. */
export function truncateSnapshot(text: string, maxBytes: number): string {
  if (truncateUtf8(text, maxBytes).length === text.length) return text;
  const notice = `\n${AX_SNAPSHOT_TRUNCATED_NOTICE}`;
  const head = truncateUtf8(text, maxBytes - utf8Length(notice));
  const lines = head.slice(0, Math.max(0, head.lastIndexOf('\n')));
  return lines ? lines + notice : AX_SNAPSHOT_TRUNCATED_NOTICE;
}
