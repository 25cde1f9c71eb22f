import type { StatusReportInit } from '../actuator/contract.ts';
import { ActuatorStatus, DegradedReason } from '../actuator/proto/gen/actuator_pb.js';
import type { SurfaceDescription } from './driver/contract.ts';

/** Whether the surface can work, as the host and the surface see it. */
export interface ComputerHealth {
  healthy: boolean;
  reason?: 'permission_missing' | 'executor_crashed' | 'executor_not_installed';
  detail?: string;
}

const DEGRADED_REASONS: ReadonlyMap<string, DegradedReason> = new Map([
  ['permission_missing', DegradedReason.PERMISSION_MISSING],
  ['executor_crashed', DegradedReason.EXECUTOR_CRASHED],
  ['executor_not_installed', DegradedReason.EXECUTOR_NOT_INSTALLED],
]);

const toDegradedReason = (reason = ''): DegradedReason =>
  DEGRADED_REASONS.get(reason) ?? DegradedReason.UNSPECIFIED;

export function healthOf({ permissions }: SurfaceDescription): ComputerHealth {
  const missing: string[] = [];
  if (!permissions.accessibility) missing.push('Accessibility');
  if (!permissions.screenCapture) missing.push('Screen Recording');
  if (missing.length === 0) return { healthy: true };
  const detail = `missing macOS grant: ${missing.join(', ')}`;
  return { healthy: false, reason: 'permission_missing', detail };
}

export function toStatusReport({ healthy, reason, detail }: ComputerHealth): StatusReportInit {
  const status: StatusReportInit = healthy
    ? { status: ActuatorStatus.HEALTHY }
    : { status: ActuatorStatus.DEGRADED, degradedReason: toDegradedReason(reason) };
  return detail ? { ...status, detail } : status;
}

/** A text that changes whenever the language server must be told of the health. */
export function healthKey({ healthy, reason, detail }: ComputerHealth): string {
  const state = healthy ? 'healthy' : `degraded:${reason ?? ''}`;
  return detail ? `${state}:${detail}` : state;
}
