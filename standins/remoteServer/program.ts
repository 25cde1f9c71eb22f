import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';

const SOURCE = join(import.meta.dirname, 'launcher.c');
const SERVER = join(import.meta.dirname, '../languageServer/quorvane-ls');
const CACHE = join(import.meta.dirname, '../../node_modules/.cache/remote-server');

/**
 * Path of the stand-in language server as a program for SSH hosts, which is compiled when it is first needed. An old
 * one gets its token as an argument.
 */
export function remoteServerProgram({ isOld = false } = {}): string {
  const flags = ['-O1', `-DSERVER="${SERVER}"`];
  if (!isOld) flags.push('-DTAKES_TOKEN_FROM_ENVIRONMENT');
  const key = createHash('sha256').update(readFileSync(SOURCE)).update(flags.join()).digest('hex');
  const program = join(CACHE, key.slice(0, 16));
  if (existsSync(program)) return program;
  mkdirSync(CACHE, { recursive: true });
  const draft = `${program}.${process.pid}`;
  execFileSync('cc', [...flags, '-o', draft, SOURCE]);
  renameSync(draft, program);
  return program;
}
