import type { DesktopHelper } from '../helper/desktopHelper.ts';
import type { HelperProgram } from '../helper/helperChild.ts';
import { RtcSender, type RtcSenderHooks } from '../viewers/rtcSender.ts';
import { SidecarRtcTransport } from '../viewers/rtcTransport.ts';
import { PreviewManager } from './previewManager.ts';

interface LivePreviewOptions {
  /** Captures the windows that agents work in. */
  helper: DesktopHelper;
  /** Sends the video to viewers. */
  sidecar: HelperProgram;
  /** How many streams a viewer can see at once. */
  maxSlots?: number;
  onControl: RtcSenderHooks['onControl'];
  log: (line: string) => void;
}

/** Streams the windows that agents work in to viewers, as long as there are any. */
export class LivePreview {
  readonly sender: RtcSender;
  readonly manager: PreviewManager;
  readonly #transport: SidecarRtcTransport;

  constructor({ helper, sidecar, maxSlots, onControl, log }: LivePreviewOptions) {
    this.#transport = new SidecarRtcTransport({ ...sidecar, log });
    this.sender = new RtcSender({
      transport: this.#transport,
      slots: maxSlots,
      hooks: {
        onControl,
        onDemand: (localViewers, roots) => this.manager.setDemand(localViewers, roots),
        onNeedKeyframe: () => this.manager.requestKeyframes(),
        onStreamKeyframe: (streamId) => this.manager.requestKeyframe(streamId),
        log,
      },
    });
    this.manager = new PreviewManager({
      helper,
      sink: {
        onStreams: (streams) => this.sender.setStreams(streams),
        onFrame: (stream, record) => this.sender.sendFrame(stream, record),
      },
      maxStreams: maxSlots,
      log,
    });
  }

  /** To be called before the helper stops, which must be told to end its streams. */
  async stop(): Promise<void> {
    this.sender.closeAll();
    this.#transport.stop();
    await this.manager.stop();
  }
}
