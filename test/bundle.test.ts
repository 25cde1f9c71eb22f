/*
 * Builds the main bundle into a temporary folder that holds little besides the built pages and a
 * link to the dependencies. Then it starts a Hub from there and waits until its page has signed
 * in.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { test } from 'node:test';
import { buildMain } from '../scripts/build.ts';
import { Hub } from './hub.ts';

const root = join(import.meta.dirname, '..');

test('the bundled application runs without its sources', async (t) => {
  const appPath = mkdtempSync(join(tmpdir(), 'built-hub-'));
  t.after(() => rmSync(appPath, { recursive: true }));
  const file = join(appPath, 'dist', 'main.cjs');
  await buildMain(file);
  for (const made of ['dist/pages', 'package.json', 'icon.png']) {
    cpSync(join(root, made), join(appPath, made), { recursive: true });
  }
  symlinkSync(join(root, 'node_modules'), join(appPath, 'node_modules'));

  // The bundle lies outside the repository, so the path relative to `root` climbs out of it with
  // `..` steps.
  const hub = await Hub.start({ settings: { appPath, main: relative(root, file) } });
  const page = await hub.page();
  await hub.until('the page to sign in', () =>
    hub.evaluate(page, 'document.body.innerText.includes("Signed in")'),
  );
  assert.equal(await hub.quit(), 0);
});
