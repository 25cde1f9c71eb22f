/** Runs the tests of agents' tabs in three-layer windows. */
process.env.HUB_THREE_LAYERS = '1';
await import('../agentTabs.test.ts');
