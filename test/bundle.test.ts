import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildMain } from '../scripts/build.ts';
import { Hub } from './hub.ts';

test('the application that is built for Electron starts, shows its page and quits', async () => {
  // A file of its own: another test may start the application meanwhile, which builds it too.
  const main = 'dist/tried.cjs';
  await buildMain(main);
  const hub = await Hub.start({ settings: { main } });
  const page = await hub.page();
  await hub.until('the page to sign in', () =>
    hub.evaluate(page, 'document.body.innerText.includes("Signed in")'),
  );
  assert.equal(await hub.quit(), 0);
});
