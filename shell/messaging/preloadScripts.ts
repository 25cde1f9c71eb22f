import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';

/** The preload scripts of a session. A change applies to the next document of each frame. */
export class PreloadScripts extends EventEmitter<{ changed: [] }> {
  #scripts: Electron.PreloadScript[] = [];

  constructor() {
    super();
    // One listener for each page.
    this.setMaxListeners(0);
  }

  get all(): Electron.PreloadScript[] {
    return [...this.#scripts];
  }
  /** Paths of the scripts for frames, in the order in which they run. */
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
