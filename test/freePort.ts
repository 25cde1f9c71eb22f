import { reserveLoopbackPort } from '../src/remote/connection/loopbackPort.ts';

/** A random port on which no program listens at the moment. */
export async function getFreeLoopbackPort(): Promise<number> {
  await using reservation = await reserveLoopbackPort();
  return reservation.address().port;
}
