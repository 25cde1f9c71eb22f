/*
 * Keeps the switches in one map, which is filled from the arguments and which the application
 * reads and extends through `app.commandLine`.
 */
import { electronModule } from '../electronObject.ts';

/** The application's command-line switches, without those that the shell adds for Chromium. */
export const switches = new Map<string, string>();

export function readSwitches(args: readonly string[]): void {
  for (const arg of args) {
    // The name ends at the first `=`, so `--a=b=c` gives `a` the value `b=c`, and `--a` gives it
    // an empty one. Other arguments don't match and are skipped. A repeated switch keeps its last
    // value.
    const [, name, value = ''] = /^--([^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (name) switches.set(name, value);
  }
}

export const commandLine = electronModule('app.commandLine', {
  appendSwitch: (name: string, value = '') => void switches.set(name, value),
  hasSwitch: (name: string) => switches.has(name),
  getSwitchValue: (name: string) => switches.get(name) ?? '',
});
