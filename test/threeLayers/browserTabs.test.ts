/** Runs the tests of tabs in three-layer windows. */
process.env.HUB_THREE_LAYERS = '1';
await import('../browserTabs.test.ts');
