import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';

/** The preload scripts of one browsing session. A change counts from each frame's next document on. */
export class PreloadScripts extends EventEmitter<{ changed: [] }> {
  #scripts: Electron.PreloadScript[] = [];

  constructor() {
    super();
    // As many as the session has pages.
    this.setMaxListeners(0);
  }

  get all(): Electron.PreloadScript[] {
    return [...this.#scripts];
  }
  /** Those of frames, in the order in which they run. */
  get framePaths(): string[] {
    return this.#scripts.filter(({ type }) => type === 'frame').map(({ filePath }) => filePath);
  }

  register({ id = randomUUID(), ...script }: Electron.PreloadScriptRegistration): string {
    if (this.#scripts.some((known) => known.id === id)) {
      throw new Error(`Cannot register preload script with existing ID '${id}'`);
    }
    this.#scripts.push({ ...script, id });
    this.emit('changed');
    return id;
  }

  unregister(id: string): void {
    const index = this.#scripts.findIndex((script) => script.id === id);
    if (index < 0) throw new Error(`Cannot unregister preload script with non-existing ID '${id}'`);
    this.#scripts.splice(index, 1);
    this.emit('changed');
  }
}
