/** What a desktop host reads before it starts, in the Hub and on its own. */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';

type Environment = Readonly<Record<string, string | undefined>>;

/** While this file exists, whatever it holds, no agent can use the desktop. */
const KILL_SWITCH_FILE = '/tmp/vmr_desktop_endpoint_off';
export const KILL_SWITCH_POLL_MS = 2000;

const ACTUATOR_ID = /^desktop-[0-9a-f]{8}$/;

export function makeActuatorId(host = hostname()): string {
  return `desktop-${createHash('sha256').update(host).digest('hex').slice(0, 8)}`;
}

/**
 * The id by which language servers know this desktop. It is kept in a file, as it must stay the same when the
 * computer gets another name.
 */
export function persistedActuatorId(path: string): string {
  const kept = readText(path).trim();
  if (ACTUATOR_ID.test(kept)) return kept;
  const id = makeActuatorId();
  try {
    writeFileSync(path, id);
  } catch (error) {
    console.warn(`[ComputerUse] could not persist actuator id: ${error}`);
  }
  return id;
}

/** Earlier versions kept a Stop over restarts. Now it ends with the turn. */
export function clearSavedPause(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch (error) {
    console.warn(`[ComputerUse] could not clear the saved pause: ${error}`);
  }
}

export function killSwitchEngaged(
  env: Environment = process.env,
  path = KILL_SWITCH_FILE,
): boolean {
  return env.VMR_DESKTOP_ENDPOINT === '0' || existsSync(path);
}

/** The highest level of app confinement that may be advertised, if the environment sets one. */
export function confinementCap(env: Environment = process.env): number | undefined {
  const text = env.VMR_DESKTOP_CONFINEMENT_MAX?.trim();
  const cap = Number(text);
  return text && Number.isInteger(cap) && cap >= 0 ? cap : undefined;
}

function readText(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
