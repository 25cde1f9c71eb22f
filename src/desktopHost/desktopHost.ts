import type { ActuatorClient } from '../actuator/client.ts';
import type { ComputerActuatorState } from '../computerActuator/actuator.ts';
import type { AgentActivity, AgentRow } from '../computerActuator/agents.ts';
import {
  type ComputerActuatorRegistration,
  registerComputerActuator,
} from '../computerActuator/registration.ts';
import { atMostIn } from '../util/rateLimits.ts';
import { ActivityThrottle } from './activityThrottle.ts';
import { AgentColors } from './agentColors.ts';
import { logFocusEvents } from './focusEvents.ts';
import { DesktopHelper } from './helper/desktopHelper.ts';
import type { SurfaceInformation } from './helper/helperProbe.ts';
import { MacComputerSurfaceDriver } from './helper/surfaceDriver.ts';
import { confinementCap, KILL_SWITCH_POLL_MS, killSwitchEngaged } from './hostConfig.ts';
import { LivePreview } from './preview/livePreview.ts';
import { scriptRunnerFor } from './scriptRunnerFor.ts';
import { scriptSandboxVerified } from './scriptSelftest.ts';
import { Takeovers } from './takeovers.ts';
import { typingActivity } from './typingActivity.ts';
import { ComputerViewerHandler } from './viewers/computerViewer.ts';
import { PairingStore } from './viewers/pairingStore.ts';
import type { ControlMessage, ViewedAgent } from './viewers/viewerProtocol.ts';

type Log = (line: string) => void;

/** Logged lines about viewers' messages, of which a viewer can send any number. */
const MAX_LOGGED_MESSAGES_PER_MINUTE = 60;
/** Logged lines about new streams: a server that closes each at once would fill the log. */
const MAX_LOGGED_CONNECTS_PER_HOUR = 20;

export interface DesktopHostOptions {
  client: ActuatorClient;
  /** Names the client in the log. */
  clientName?: string;
  helperPath: string;
  helperArgs?: string[];
  /** Environment of all native programs but the one that runs scripts, which gets none. */
  helperEnv?: NodeJS.ProcessEnv;
  /** Program that runs agents' scripts. Without it they can't run any. */
  scriptPath?: string;
  /** Describes the desktop as long as no agent has needed the helper. */
  idleProbe?: () => Promise<SurfaceInformation>;
  killSwitch?: () => boolean;
  maxConfinementVersion?: () => number | undefined;
  /** The id by which language servers know this desktop. */
  actuatorId: string;
  /** Lets Hub pages watch the agents. */
  preview?: {
    /** Program that sends the video to viewers. */
    rtcPath: string;
    maxSlots?: number;
  };
  /** Lets remote devices watch too. Needs `preview`. */
  remoteView?: {
    /** Name of this computer on those devices. */
    desktopLabel: string;
    /** File with the devices that the user has paired. */
    pairingFile: string;
  };
  onState?: (state: ComputerActuatorState) => void;
  log?: Log;
}

export type DesktopHostHandle = DesktopHost;

/** Lets agents use this Mac's desktop. No program is started before it is needed. */
export function startDesktopHost(options: DesktopHostOptions): DesktopHostHandle {
  return new DesktopHost(options);
}

class DesktopHost {
  readonly helper: DesktopHelper;
  readonly driver: MacComputerSurfaceDriver;
  /** Absent while `registerComputerActuator` runs, which already reports the first state. */
  readonly registration: ComputerActuatorRegistration | undefined;
  readonly preview: LivePreview | undefined;
  readonly #remoteViewers: ComputerViewerHandler | undefined;
  readonly #options: DesktopHostOptions;
  readonly #log: Log;
  readonly #colors = new AgentColors();
  readonly #throttle = new ActivityThrottle((activity) => {
    this.preview?.sender.sendActivity(activity);
  });
  readonly #takeovers = new Takeovers({
    pauseAgent: (id) => this.registration?.pauseAgent(id),
    resumeAgent: async (id) => this.registration?.resumeAgent(id),
    onReleased: (id) => this.driver.forgetPreviewTargets(id),
    onExpired: (id) => this.#onTakeoverExpired(id),
  });
  readonly #mayLogMessage = atMostIn(60_000, MAX_LOGGED_MESSAGES_PER_MINUTE);
  readonly #mayLogConnect = atMostIn(3_600_000, MAX_LOGGED_CONNECTS_PER_HOUR);
  readonly #killSwitchTimer: NodeJS.Timeout;
  #state: ComputerActuatorState | undefined;
  /** The user has stopped all agents, and none has got new work since. */
  #isUserStopped = false;
  #stopped: Promise<void> | undefined;

  constructor(options: DesktopHostOptions) {
    const { client, helperPath, helperArgs, helperEnv, actuatorId, idleProbe } = options;
    const { log = console.log, killSwitch = killSwitchEngaged, scriptPath, preview } = options;
    const { maxConfinementVersion = confinementCap, remoteView } = options;
    if (remoteView && !preview) throw new Error('remote viewing needs the preview');
    this.#options = options;
    this.#log = log;
    this.helper = new DesktopHelper({
      binaryPath: helperPath,
      args: helperArgs,
      env: helperEnv,
      framePipe: preview !== undefined,
      log,
    });
    this.driver = new MacComputerSurfaceDriver({
      helper: this.helper,
      surfaceId: actuatorId,
      idleProbe,
    });
    if (preview) {
      this.preview = new LivePreview({
        helper: this.helper,
        sidecar: { binaryPath: preview.rtcPath, env: helperEnv },
        maxSlots: preview.maxSlots,
        onControl: (message, sessionId, root) => this.#onControl(message, sessionId, root),
        log,
      });
      this.driver.onPreviewTargets(() => this.#syncPreview());
    }
    if (remoteView && this.preview) {
      this.#remoteViewers = new ComputerViewerHandler({
        client,
        actuatorId,
        desktopLabel: remoteView.desktopLabel,
        sender: this.preview.sender,
        pairings: new PairingStore(remoteView.pairingFile),
        helper: this.helper,
        log,
      });
      log('[DesktopHost] remote viewing on (computer_viewer)');
    }
    let isSandboxProven = false;
    this.registration = registerComputerActuator({
      client,
      driver: this.driver,
      script: scriptPath ? scriptRunnerFor(scriptPath, log, () => isSandboxProven) : undefined,
      onState: (state) => this.#onState(state),
      onAgentActivity: (activity) => this.#onActivity(activity),
      maxConfinementVersion,
      log,
    });
    if (scriptPath) {
      void scriptSandboxVerified(scriptPath, log).then((isProven) => {
        isSandboxProven = isProven;
        if (isProven) void this.registration?.refreshHello();
      });
    }
    this.helper.onEvent('typing', (event) => {
      const activity = typingActivity(event, this.#state?.agents ?? []);
      // After a takeover it is the user who types, which viewers must not see.
      if (activity && !this.#takeovers.has(activity.actor.id)) this.#onActivity(activity);
    });
    logFocusEvents(this.helper, log);
    const followKillSwitch = () => void this.registration?.setEnabled(!killSwitch());
    followKillSwitch();
    this.#killSwitchTimer = setInterval(followKillSwitch, KILL_SWITCH_POLL_MS).unref();
  }

  /** Stops one agent for good. */
  stopAgent(actorId: string): void {
    this.#takeovers.end(actorId);
    this.registration?.stopAgent(actorId);
    this.driver.forgetPreviewTargets(actorId);
  }

  /** The agent waits from now on, while the user works in its window. */
  takeOver(actorId: string): void {
    const agent = this.#state?.agents.find(({ actor }) => actor.id === actorId);
    if (!agent) return this.#log('[DesktopHost] takeOver: not an agent of this lease');
    if (this.#takeovers.take(agent)) this.#showAgents();
  }

  async handBack(actorId: string): Promise<void> {
    if (await this.#takeovers.handBack(actorId)) this.#showAgents();
  }

  /** The user's Stop of all agents. */
  async stopAll(detail: string): Promise<void> {
    this.#isUserStopped = true;
    this.#takeovers.clear();
    this.#syncPreview();
    await this.registration?.stop(detail);
  }

  async resume(): Promise<void> {
    this.#isUserStopped = false;
    this.#syncPreview();
    await this.registration?.resume();
  }

  /** Unpairs a device and ends its views. Returns whether it was paired or had a view. */
  revokeViewerDevice(deviceId: string): boolean {
    return this.#remoteViewers?.revokeDevice(deviceId) ?? false;
  }

  /** Tells viewers that the screen is locked, which is why the agents do nothing. */
  setScreenLocked(isLocked: boolean): void {
    this.preview?.sender.setScreenLocked(isLocked);
  }

  /** Stops the helper last, as it may still have to answer earlier requests. */
  stop(): Promise<void> {
    this.#stopped ??= this.#stop();
    return this.#stopped;
  }

  async #stop(): Promise<void> {
    clearInterval(this.#killSwitchTimer);
    this.#takeovers.clear();
    this.#throttle.clear();
    // The helper ends a preview only after the action that it is at, which the registration cuts off.
    await Promise.all([this.preview?.stop(), this.registration?.dispose()]);
    await this.#remoteViewers?.dispose();
    this.helper.stop();
  }

  #onState(reported: ComputerActuatorState): void {
    this.#colors.sync(reported.agents.map(({ actor }) => actor.id));
    const agents = reported.agents.map((agent) => this.#colors.recolor(agent));
    const former = this.#state;
    const state = { ...reported, agents };
    this.#state = state;
    const { clientName = 'desktop-host', actuatorId, onState } = this.#options;
    if (state.connected && !former?.connected && this.#mayLogConnect()) {
      const ids = `actuator_type=computer actuator_id=${actuatorId} client=${clientName}`;
      this.#log(`[ComputerUse] subscribed ${ids}`);
    }
    // The pause has ended every agent's turn, and all takeovers with it.
    if (state.paused) this.#takeovers.clear();
    this.#followLease(former?.agents ?? [], agents);
    if (state.agentActive && !state.paused) this.#isUserStopped = false;
    this.#showAgents();
    try {
      onState?.(state);
    } catch (error) {
      this.#log(`[DesktopHost] embedder hook failed: ${error}`);
    }
  }

  #followLease(former: readonly AgentRow[], agents: readonly AgentRow[]): void {
    const present = new Set(agents.map(({ actor }) => actor.id));
    for (const agent of former) {
      if (present.has(agent.actor.id) || this.#takeovers.leftLease(agent)) continue;
      this.driver.forgetPreviewTargets(agent.actor.id);
    }
    for (const id of present) this.#takeovers.inLease(id);
  }

  #onActivity(activity: AgentActivity): void {
    this.#throttle.push(this.#colors.recolor(activity));
  }

  #onTakeoverExpired(actorId: string): void {
    this.#log('[DesktopHost] takeover not handed back in time: stopping the agent');
    this.stopAgent(actorId);
    this.#showAgents();
  }

  #showAgents(): void {
    if (!this.preview || !this.#state) return;
    const agents = this.#takeovers
      .view(this.#state.agents)
      .map(
        (agent): ViewedAgent =>
          this.#takeovers.has(agent.actor.id)
            ? { ...agent, userInControl: true, takenOverBy: 'local' }
            : agent,
      );
    this.preview.sender.setAgents(agents, this.#state.paused);
    this.#syncPreview();
  }

  /** A takeover leaves the streams running for the user, a Stop ends them. */
  #syncPreview(): void {
    if (!this.preview || !this.#state) return;
    const { agents, paused, pauseCause } = this.#state;
    this.preview.manager.update({
      targets: this.driver.previewTargets(),
      agents: this.#takeovers.view(agents).map(({ actor, stopped, mode, rootConversationId }) => ({
        actorId: actor.id,
        stopped,
        mode,
        root: rootConversationId,
        userControl: this.#takeovers.has(actor.id),
      })),
      paused,
      userStopped: this.#isUserStopped || (paused && pauseCause === 'user_stop'),
    });
  }

  #onControl(message: ControlMessage, sessionId: string, root: string | undefined): void {
    const viewer = root === undefined ? 'viewer' : 'remote viewer';
    this.#logMessage(`${viewer} ${sessionId.slice(0, 8)}: ${message.t}`);
    if (root !== undefined) return this.#obeyRemote(message, root);
    this.#obey(message).catch((error) => this.#log(`[DesktopHost] ${message.t} failed: ${error}`));
  }

  #logMessage(text: string): void {
    if (this.#mayLogMessage()) this.#log(`[DesktopHost] ${text}`);
  }

  async #obey(message: ControlMessage): Promise<void> {
    switch (message.t) {
      case 'stopAgent':
        return this.stopAgent(message.actorId);
      case 'stopAll':
        return this.stopAll('viewer Stop');
      case 'takeOver':
        return this.takeOver(message.actorId);
      case 'handBack':
        return this.handBack(message.actorId);
    }
  }

  /** A remote viewer may stop the agents of its own conversation, and do nothing else. */
  #obeyRemote(message: ControlMessage, root: string): void {
    if (message.t === 'takeOver' || message.t === 'handBack') {
      return this.#logMessage(`remote ${message.t} ignored (P3-3)`);
    }
    const isMeant = ({ actor, stopped }: AgentRow) =>
      message.t === 'stopAgent' ? actor.id === message.actorId : !stopped;
    const own = this.#state?.agents.filter((agent) => agent.rootConversationId === root) ?? [];
    for (const { actor } of own.filter(isMeant)) this.stopAgent(actor.id);
  }
}
