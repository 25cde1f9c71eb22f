import type { WebContents } from 'electron';

/** Lists and calls the tools that pages offer to agents. */
export class GuestWebMcpController {
  isEnabled(): boolean {
    return false;
  }
  setEnabled(_enabled: boolean): void {}
  /** Whether the guest's page was made with the engine's feature for it. */
  noteGuestCreated(_guestId: number, _hasFeature: boolean): void {}
  noteGuestDisposed(_guestId: number): void {}

  async listTools(_guest: WebContents, _origin: unknown): Promise<unknown> {
    return undefined;
  }
  async callTool(
    _guest: WebContents,
    _sender: WebContents,
    _origin: unknown,
    _call: unknown,
  ): Promise<unknown> {
    return undefined;
  }
  cancelToolCall(_guestId: number, _callId: unknown, _senderId: number): boolean {
    return false;
  }
}

export const guestWebMcpController = new GuestWebMcpController();
