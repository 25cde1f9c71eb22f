import { readFileSync, writeFileSync } from 'node:fs';
import { execWsl } from './tool.ts';

/** An optional star for the default, the name, the state, the version. */
const ROW = /^(\*)?\s*(\S+)\s+\S+\s+(\d+)\s*$/;
/** Distributions that only run containers. */
const CONTAINER_RUNTIME = /^(docker-desktop|rancher-|podman-)/i;

export interface WslDistroEntry {
  isDefault: boolean;
  name: string;
  version: number;
}

function parseWslListOutput(text: string): WslDistroEntry[] {
  return text.split(/\r?\n/).flatMap((line) => {
    const [row, star, name = '', version] = ROW.exec(line) ?? [];
    return row === undefined ? [] : [{ isDefault: star === '*', name, version: Number(version) }];
  });
}

const isSupportedDevDistro = ({ name, version }: WslDistroEntry) =>
  version === 2 && !CONTAINER_RUNTIME.test(name);

/** The installed distributions that a server can run in. */
export async function listWslDistros(): Promise<WslDistroEntry[]> {
  return parseWslListOutput(await execWsl(['--list', '--verbose'])).filter(isSupportedDevDistro);
}

/** The distribution of this run; empty in local mode. */
let activeDistro = '';

export function setActiveWslDistro(name: string): void {
  activeDistro = name;
}

export const getActiveWslDistro = () => activeDistro;

/** The distribution chosen for this start, or an empty text. Never throws. */
export function readPersistedWslDistro(filePath: string): string {
  try {
    const distro: unknown = JSON.parse(readFileSync(filePath, 'utf8')).distro;
    return typeof distro === 'string' ? distro : '';
  } catch {
    return '';
  }
}

/** Chooses the distribution of the next start; an empty name means local mode. Never throws. */
export function persistWslDistro(filePath: string, name: string): void {
  try {
    writeFileSync(filePath, JSON.stringify({ distro: name }));
  } catch (error) {
    console.error('Failed to persist WSL distro choice:', error);
  }
}
