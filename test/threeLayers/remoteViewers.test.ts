/** Runs the tests of remote viewers in three-layer windows. */
process.env.HUB_THREE_LAYERS = '1';
await import('../remoteViewers.test.ts');
