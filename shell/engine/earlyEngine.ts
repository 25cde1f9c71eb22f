import { existsSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { cachedText, cacheText } from '../textCache.ts';
import { Engine, type EngineOptions } from './engine.ts';

/**
 * Starts Chromium while the application's modules load, which takes as long. Chromium gets the switches that the
 * application asked for in its last run.
 */
export class EarlyEngine {
  #key: string;
  #switches: ReadonlyMap<string, string> | undefined;
  #engine: Engine | undefined;

  static async begin(application: string, options: EngineOptions): Promise<EarlyEngine> {
    const early = new EarlyEngine(application, options);
    const switches = early.#switches;
    // If the application is running already, this start will end at once, and must not touch the running one's
    // profile.
    if (switches && !existsSync(join(options.userData, 'SingletonLock'))) {
      // `finish` starts Chromium again, and reports the error.
      early.#engine = await Engine.start({ ...options, switches }).catch(() => undefined);
    }
    return early;
  }

  private constructor(application: string, options: EngineOptions) {
    this.#key = `switches of ${application} ${JSON.stringify([...withoutFolder(options)])}`;
    const kept = cachedText(this.#key);
    if (kept) this.#switches = new Map(JSON.parse(kept));
  }

  /** Returns an engine with the switches that the application has set meanwhile. */
  async finish(options: EngineOptions): Promise<Engine> {
    const switches = withoutFolder(options);
    if (!isDeepStrictEqual(switches, this.#switches)) {
      cacheText(this.#key, JSON.stringify([...switches]));
    } else if (this.#engine && (await hasProfile(this.#engine, options.userData))) {
      this.#engine.interceptor.pauseSchemeRequests();
      return this.#engine;
    }
    await this.#engine?.close();
    await untilFree(options.userData);
    return Engine.start(options);
  }
}

/** The switches without the folder for user data, as each run of a test has its own. */
function withoutFolder({ switches }: EngineOptions): Map<string, string> {
  return new Map([...switches].filter(([name]) => name !== 'user-data-dir'));
}

/**
 * Whether this Chromium owns the profile. Of two starts at the same moment, one may get the application's lock and
 * the other the profile, in which only one Chromium stays alive. Then this waits until the other start has given up.
 */
async function hasProfile({ pid, ended }: Engine, userData: string): Promise<boolean> {
  const lock = join(userData, 'Chromium', 'SingletonLock');
  const begin = Date.now();
  // If HUB_CHROMIUM names a script, Chromium's process id is unknown here. So this goes on after a while.
  let patienceMs = 2_000;
  let hasEnded = false;
  void ended.then(() => {
    patienceMs = 10_000;
    hasEnded = true;
  });
  await setTimeout(0);
  while (![pid, undefined].includes(ownerOf(lock)) && Date.now() - begin < patienceMs) {
    await setTimeout(20);
  }
  return !hasEnded;
}

/** Waits for the end of a Chromium whose application was killed, as a new one would give way to it. */
async function untilFree(userData: string): Promise<void> {
  const lock = join(userData, 'Chromium', 'SingletonLock');
  const begin = Date.now();
  while (ownerOf(lock) !== undefined && Date.now() - begin < 10_000) await setTimeout(20);
}

/** The process that owns Chromium's lock file, a link to "host-pid", if that process is running. */
function ownerOf(lock: string): number | undefined {
  try {
    const pid = Number(readlinkSync(lock).replace(/.*-/, ''));
    process.kill(pid, 0);
    return pid;
  } catch {
    return undefined;
  }
}
