import type { HelloResult } from '../actuator/contract.ts';
import type {
  ComputerHello,
  ComputerHelloSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import type { ComputerActuator } from './actuator.ts';
import {
  type SurfaceDescription,
  type SurfaceExecutorEvent,
  supportsBackground,
  supportsMultiAgent,
} from './driver/contract.ts';
import { type ComputerHealth, healthKey, healthOf, toStatusReport } from './health.ts';
import { FOREGROUND_CONFINEMENT_VERSION } from './limits.ts';
import { confinementVersion } from './operations.ts';
import { advertKey, buildHello } from './wire.ts';

export interface AdvertisementOptions {
  /** The health that the host itself knows of. It wins over what the surface says. */
  initialHealth?: () => ComputerHealth | undefined;
  /** Can only lower the level of app confinement. */
  maxConfinementVersion?: () => number | undefined;
  /** Absent: the host never runs scripts. `available` may change. */
  script?: { available?: () => boolean };
}

/** Tells the language server what the surface can do and how it fares, also when that changes. */
export class Advertisement {
  readonly #actuator: ComputerActuator;
  readonly #options: AdvertisementOptions;
  /** Keys of the Hello and of the health that the language server was told last. */
  #lastAdvert = '';
  #lastHealth = '';
  /** Counts the executor's exits: a description from before one says nothing about the health after it. */
  #exits = 0;
  /** Counts new executors and new streams. A refresh that began before one must not overwrite its Hello. */
  #generation = 0;

  constructor(actuator: ComputerActuator, options: AdvertisementOptions) {
    this.#actuator = actuator;
    this.#options = options;
  }

  /** The level of app confinement that is advertised, and that batches are held to. */
  confinementLevel(description: SurfaceDescription): number {
    const level = confinementVersion(description, this.#options.maxConfinementVersion?.());
    return supportsBackground(this.#actuator.driver)
      ? level
      : Math.min(level, FOREGROUND_CONFINEMENT_VERSION);
  }

  scriptAvailable(): boolean {
    const { script } = this.#options;
    return script !== undefined && (script.available?.() ?? true);
  }

  async hello(): Promise<HelloResult<typeof ComputerHelloSchema>> {
    const actuator = this.#actuator;
    const exits = this.#exits;
    const description = await actuator.driver.describe();
    actuator.isMultiAgent = supportsMultiAgent(actuator.driver);
    this.#lastAdvert = this.#advertKey(description, actuator.isMultiAgent);
    this.#generation++;

    const health = this.#currentHealth(description);
    const key = healthKey(health);
    if (exits === this.#exits && this.#lastHealth !== key) {
      // A new stream opens with the latest report, so an outdated one must be replaced first.
      if (this.#lastHealth) {
        actuator.log(`health ${key} at (re)subscribe (was ${this.#lastHealth})`);
        void actuator.report(toStatusReport(health));
      }
      this.#lastHealth = key;
    }
    return {
      hello: this.#buildHello(description, actuator.isMultiAgent),
      conversationIds: [],
      initialStatus: toStatusReport(health),
    };
  }

  /** Tells the language server what has changed on the surface. Never fails. */
  async refreshHello(): Promise<void> {
    const actuator = this.#actuator;
    const { driver } = actuator;
    const connected = () => actuator.stream && actuator.registration;
    if (!connected()) return;
    const exits = this.#exits;
    const generation = this.#generation;
    try {
      const description = await driver.describe();
      if (!connected() || generation !== this.#generation) return;
      const isMultiAgent = supportsMultiAgent(driver);
      const key = this.#advertKey(description, isMultiAgent);
      if (key !== this.#lastAdvert) {
        await actuator.registration?.update({ hello: this.#buildHello(description, isMultiAgent) });
        if (generation !== this.#generation) {
          // The update may have described an executor that is gone.
          this.#lastAdvert = '';
          void this.refreshHello();
          return;
        }
        actuator.isMultiAgent = isMultiAgent;
        this.#lastAdvert = key;
        actuator.log(`re-advertised ${key}`);
      }
      const health = this.#currentHealth(description);
      if (healthKey(health) !== this.#lastHealth && exits === this.#exits) {
        await this.reportHealth(health);
      }
    } catch (error) {
      actuator.log(`refresh failed: ${error}`);
    }
  }

  async reportHealth(health: ComputerHealth): Promise<void> {
    const { stream } = this.#actuator;
    const key = healthKey(health);
    this.#lastHealth = key;
    const isTold = await this.#actuator.report(toStatusReport(health));
    // A report made without a stream opens the next one. One that failed is repeated by the next refresh.
    if (!isTold && stream && this.#lastHealth === key) this.#lastHealth = 'not told';
  }

  onExecutorEvent(event: SurfaceExecutorEvent): void {
    if (event.state === 'exited') this.#onExecutorExit(event.reason);
    else this.#onExecutorReady();
  }

  #onExecutorExit(reason: string): void {
    this.#exits++;
    const health: ComputerHealth = { healthy: false, reason: 'executor_crashed' };
    this.#lastHealth = healthKey(health);
    const detail = `computer executor exited (${reason}); restarting`;
    void this.#actuator.report(toStatusReport({ ...health, detail }));
  }

  /** The new executor has no fences and doesn't watch the user's input. */
  #onExecutorReady(): void {
    const actuator = this.#actuator;
    const { driver, agents } = actuator;
    if (actuator.pause) {
      // A new object, by which a lift that is under way notices the new fence.
      actuator.pause = { ...actuator.pause };
      driver.abort();
    }
    actuator.isMultiAgent = supportsMultiAgent(driver);
    this.#generation++;
    if (actuator.isMultiAgent) {
      for (const actorId of [...agents.stopped, ...agents.takeovers.keys()]) {
        driver.abort({ actorId });
      }
    }
    actuator.syncArm();
    void this.#reportRecovery();
  }

  async #reportRecovery(): Promise<void> {
    const exits = this.#exits;
    try {
      const health = this.#currentHealth(await this.#actuator.driver.describe());
      if (exits !== this.#exits) return;
      await this.reportHealth(health);
      await this.refreshHello();
    } catch (error) {
      this.#actuator.log(`recovery probe failed: ${error}`);
    }
  }

  #currentHealth(description: SurfaceDescription): ComputerHealth {
    return this.#options.initialHealth?.() ?? healthOf(description);
  }

  #buildHello(description: SurfaceDescription, isMultiAgent: boolean): ComputerHello {
    const hello = buildHello(description, this.confinementLevel(description), isMultiAgent);
    hello.supportsScript = this.scriptAvailable();
    return hello;
  }

  #advertKey(description: SurfaceDescription, isMultiAgent: boolean): string {
    const script = this.scriptAvailable() ? 'script' : '';
    return `${advertKey(description, this.confinementLevel(description), isMultiAgent)}|${script}`;
  }
}
