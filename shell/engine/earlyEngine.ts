import { existsSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { keepText, keptText } from '../keptTexts.ts';
import { Engine, type EngineOptions } from './engine.ts';

/**
 * Chromium takes as long to start as the application's modules take to load. So it starts before
 * them, with the switches that they asked for in the last run.
 */
export class EarlyEngine {
  #key: string;
  #switches: ReadonlyMap<string, string> | undefined;
  #engine: Engine | undefined;

  /** Settles once Chromium has been given its first work. */
  static async begin(application: string, options: EngineOptions): Promise<EarlyEngine> {
    const early = new EarlyEngine(application, options);
    const switches = early.#switches;
    // Beside a running application this one ends at once, and may not touch the other's profile.
    if (switches && !existsSync(join(options.userData, 'SingletonLock'))) {
      // What is wrong will show again when the application has had its say.
      early.#engine = await Engine.start({ ...options, switches }).catch(() => undefined);
    }
    return early;
  }

  private constructor(application: string, options: EngineOptions) {
    this.#key = `switches of ${application} ${JSON.stringify([...withoutFolder(options)])}`;
    const kept = keptText(this.#key);
    if (kept) this.#switches = new Map(JSON.parse(kept));
  }

  /** The engine that the application wants, now that it has said so. */
  async finish(options: EngineOptions): Promise<Engine> {
    const switches = withoutFolder(options);
    if (!isDeepStrictEqual(switches, this.#switches)) {
      keepText(this.#key, JSON.stringify([...switches]));
    } else if (this.#engine && (await hasProfile(this.#engine, options.userData))) {
      this.#engine.interceptor.holdSchemes();
      return this.#engine;
    }
    await this.#engine?.close();
    return Engine.start(options);
  }
}

/** Each run of a test has its own folder for user data. */
function withoutFolder({ switches }: EngineOptions): Map<string, string> {
  return new Map([...switches].filter(([name]) => name !== 'user-data-dir'));
}

/**
 * Of two starts in the same moment one may get the application's lock and the other the profile, whose
 * Chromium alone lives on. The other start then gives way, and this waits until it has.
 */
async function hasProfile({ pid, ended }: Engine, userData: string): Promise<boolean> {
  const lock = join(userData, 'Chromium', 'SingletonLock');
  const begin = Date.now();
  // A Chromium behind a script of somebody's own may have another id, and simply goes on.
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

/** The running process that a lock of Chromium's names, a link to "host-pid". */
function ownerOf(lock: string): number | undefined {
  try {
    const pid = Number(readlinkSync(lock).replace(/.*-/, ''));
    process.kill(pid, 0);
    return pid;
  } catch {
    return undefined;
  }
}
