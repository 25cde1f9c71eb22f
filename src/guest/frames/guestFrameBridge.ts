import type { WebContents } from 'electron';

/** Lists a guest's frames and runs the agent's code in them. */
export class GuestFrameBridge {
  async listFrames(_guest: WebContents, _options: unknown): Promise<unknown> {
    return undefined;
  }
  async executeInFrameIsolatedWorld(
    _guest: WebContents,
    _frameId: unknown,
    _code: unknown,
    _expectedOrigin: unknown,
    _options: unknown,
  ): Promise<unknown> {
    return undefined;
  }
}

export const guestFrameBridge = new GuestFrameBridge();
