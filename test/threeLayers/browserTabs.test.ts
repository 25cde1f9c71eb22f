/** All that tabs do, in windows where they lie below the Hub page for good. */
process.env.HUB_THREE_LAYERS = '1';
await import('../browserTabs.test.ts');
