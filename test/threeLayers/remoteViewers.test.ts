/** All that remote viewers do, in windows where tabs lie below the Hub page for good. */
process.env.HUB_THREE_LAYERS = '1';
await import('../remoteViewers.test.ts');
