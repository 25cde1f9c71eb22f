/*
 * Times QR encoding and the reading of WebSocket frames, and prints median milliseconds. Both
 * encoders get the same content, and the reader gets each frame in pieces of one byte.
 */
import { create } from 'qrcode';
import { serverFrame } from '../../standins/phone/webSocketPeer.ts';
import { WebSocketReader } from './phone/webSocketFrames.ts';
import { generateQrMatrix } from './qrCode/qrMatrix.ts';

const ROUNDS = 60;

/**
 * Compares our QR encoder with the package `qrcode`, and measures how long a tunnel server that sends single
 * bytes keeps us busy.
 */
export async function bench(): Promise<void> {
  const words = 'FIDO:/';
  const symbols = [
    { version: 5, digits: '7'.repeat(168) },
    { version: 40, digits: '7'.repeat(5500) },
  ];
  for (const { version, digits } of symbols) {
    const ours = medianMs(() => generateQrMatrix(words + digits));
    const theirs = medianMs(() => {
      create(
        [
          { data: words, mode: 'byte' },
          { data: digits, mode: 'numeric' },
        ],
        { errorCorrectionLevel: 'M' },
      );
    });
    print(`QR code of version ${version}`, `${ours} ms (the package qrcode: ${theirs} ms)`);
  }
  // Each frame is twice as large as the one before, so linear work doubles the time and quadratic
  // work quadruples it. The 1024 KiB frame takes over a million reads per round.
  for (const kib of [256, 512, 1024]) {
    const frame = serverFrame(0x82, Buffer.alloc(kib * 1024));
    print(`frame of ${kib} KiB, byte by byte`, `${medianMs(() => dribble(frame), 3)} ms`);
  }
}

function dribble(frame: Buffer): void {
  const reader = new WebSocketReader();
  for (let at = 0; at < frame.length; at++) {
    for (const _ of reader.read(frame.subarray(at, at + 1)));
  }
}

function medianMs(run: () => void, rounds = ROUNDS): string {
  const times = Array.from({ length: rounds }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  // Without the comparator, the times would be sorted as text. 60 rounds give index 30, the upper
  // of the two middle times, and 3 rounds give index 1.
  return times.sort((a, b) => a - b)[Math.floor(rounds / 2)]!.toFixed(1);
}

function print(name: string, value: string): void {
  console.log(`passkeys: ${name}: ${value}`);
}
