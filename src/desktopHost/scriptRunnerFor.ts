import type { ScriptModeRunner } from '../computerActuator/scripts/execution.ts';
import { ScriptRunner } from '../computerActuator/scripts/runner.ts';

/** Runs each agent's script in a runner of its own. Nothing of what scripts say or do is logged. */
export function scriptRunnerFor(
  binaryPath: string,
  log: (line: string) => void,
  available: () => boolean,
): ScriptModeRunner {
  const logFields = (event: string, fields: object) => {
    const words = Object.entries(fields).map(([name, value]) => `${name}=${value}`);
    log(`[ComputerUse] ${[event, ...words].join(' ')}`);
  };
  return {
    available,
    run: (source, options) => new ScriptRunner({ binaryPath, log: logFields }).run(source, options),
  };
}
