import { readFileSync, writeFileSync } from 'node:fs';
import { execWsl } from './tool.ts';

/** A line of `wsl --list --verbose`: a star for the default distribution, name, state and WSL version. */
const ROW = /^(\*)?\s*(\S+)\s+\S+\s+(\d+)\s*$/;
/** Distributions that container tools install for themselves. */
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

/** The installed distributions in which the language server can run. */
export async function listWslDistros(): Promise<WslDistroEntry[]> {
  return parseWslListOutput(await execWsl(['--list', '--verbose'])).filter(isSupportedDevDistro);
}

/** The distribution in which this run's language server is. Empty for a run outside WSL. */
let activeDistro = '';

export function setActiveWslDistro(name: string): void {
  activeDistro = name;
}

export const getActiveWslDistro = () => activeDistro;

/** Reads which distribution was chosen for this start. Empty for a run outside WSL. Never throws. */
export function readPersistedWslDistro(filePath: string): string {
  try {
    const distro: unknown = JSON.parse(readFileSync(filePath, 'utf8')).distro;
    return typeof distro === 'string' ? distro : '';
  } catch {
    return '';
  }
}

/** Saves the distribution for the next start. An empty name means a run outside WSL. Never throws. */
export function persistWslDistro(filePath: string, name: string): void {
  try {
    writeFileSync(filePath, JSON.stringify({ distro: name }));
  } catch (error) {
    console.error('Failed to persist WSL distro choice:', error);
  }
}
