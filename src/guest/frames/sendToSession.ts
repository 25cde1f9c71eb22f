import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Debugger } from 'electron';

type Commands = ProtocolMapping.Commands;

/**
 * Sends a command to the guest's own session, which is "", or to that of a frame of another site. Wait for
 * a frame's answer with `FrameSessions.send` instead: the frame may go away without one.
 */
export const sendToSession = <Method extends keyof Commands>(
  connection: Debugger,
  sessionId: string,
  method: Method,
  ...[params]: Commands[Method]['paramsType']
): Promise<Commands[Method]['returnType']> =>
  connection.sendCommand(method, params, sessionId || undefined);
