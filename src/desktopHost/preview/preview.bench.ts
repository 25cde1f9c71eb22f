/*
 * Prints timings for two steps that frames go through: parsing a stream of bytes into frame
 * records, and sending an access unit to several viewers. Between them it counts how many units a
 * transport accepts while its sidecar process is halted. The three parts run one after another and
 * only print, so the numbers are there to be compared between runs.
 */
import { DesktopPrograms } from '../../../standins/desktop/program.ts';
import { RtcSender } from '../viewers/rtcSender.ts';
import { type RtcSample, SidecarRtcTransport } from '../viewers/rtcTransport.ts';
import { encodeFrameRecord, FrameParser, type FrameRecord } from './frameRecords.ts';
import type { PreviewStream } from './previewStream.ts';

const UNIT_BYTES = 20_000;
const sample = (bytes: number): RtcSample => ({
  slot: 0,
  tsMs: 0,
  key: true,
  payload: new Uint8Array(bytes),
});

/** Measures what frames cost on their way through the host, and that a hanging sidecar takes no memory. */
export async function bench(): Promise<void> {
  // The sizes double to show how the cost grows: if 8 MiB took four times as long as 4 MiB,
  // parsing would be quadratic. In chunks of 1 KiB, 8 MiB need more than 8192 pushes.
  for (const kib of [64, 1]) {
    for (const mib of [2, 4, 8]) {
      const bytes = encodeFrameRecord({ stream_id: 's' }, new Uint8Array(mib * 2 ** 20));
      let records = 0;
      const parser = new FrameParser(() => records++);
      const start = performance.now();
      for (let at = 0; at < bytes.length; at += kib * 1024) {
        parser.push(bytes.subarray(at, at + kib * 1024));
      }
      const ms = performance.now() - start;
      console.log(
        `preview: ${records} record of ${mib} MiB in ${kib} KiB chunks in ${ms.toFixed(1)} ms`,
      );
    }
  }
  await hangingSidecar();
  await manyViewers();
}

async function hangingSidecar(): Promise<void> {
  using programs = new DesktopPrograms();
  programs.installSidecar();
  const transport = new SidecarRtcTransport({ binaryPath: programs.sidecar, log: () => {} });
  try {
    await transport.openLocal('s', 1);
    // SIGSTOP halts the process without ending it, so there is no exit to notice. The session is
    // opened before, as a halted sidecar couldn't answer.
    process.kill(programs.starts(programs.sidecar)[0]!.pid, 'SIGSTOP');
    let taken = 0;
    for (let i = 0; i < 5000; i++) {
      if (transport.sendSample('s', sample(UNIT_BYTES))) taken++;
      // Gives pending I/O a turn, which a loop without pauses would never do.
      if (i % 100 === 0) await new Promise(setImmediate);
    }
    // If all 5000 units were taken, this would be 95.4 MiB.
    const waiting = ((taken * UNIT_BYTES) / 2 ** 20).toFixed(1);
    console.log(`preview: a hanging sidecar took ${taken} of 5000 units, ${waiting} MiB`);
  } finally {
    transport.stop();
  }
}

async function manyViewers(): Promise<void> {
  const sdp = 'm=video 9\na=mid:v0\na=candidate:1 1 udp 1 127.0.0.1 9 typ host\n';
  const ignore = () => {};
  const sender = new RtcSender({
    transport: {
      setEvents: ignore,
      answer: async () => {},
      close: ignore,
      dcSend: ignore,
      stop: ignore,
      openLocal: async () => sdp,
      openRemote: async () => ({ sdp, mids: [] }),
      // Encodes the record for every send but writes it nowhere, so the time includes the encoding
      // and no I/O.
      sendSample: (sessionId, { payload, ...header }) =>
        encodeFrameRecord({ session_id: sessionId, ...header }, payload).length > 0,
      stats: async () => [],
    },
    hooks: {
      onControl: ignore,
      onDemand: ignore,
      log: ignore,
      onNeedKeyframe: ignore,
      onStreamKeyframe: ignore,
    },
  });
  const stream = { streamId: 's', slot: 0 } as PreviewStream;
  sender.setStreams([stream]);
  for (let i = 0; i < 4; i++) await sender.open();
  const frame = { ...sample(UNIT_BYTES), streamId: 's' } as unknown as FrameRecord;
  const start = performance.now();
  for (let i = 0; i < 10_000; i++) sender.sendFrame(stream, frame);
  // Milliseconds for 10,000 frames, divided by 10, are microseconds per frame: 50 ms in all are 5
  // µs each.
  const us = (performance.now() - start) / 10;
  sender.closeAll();
  console.log(`preview: an access unit of ${UNIT_BYTES} bytes to 4 viewers in ${us.toFixed(1)} µs`);
}
