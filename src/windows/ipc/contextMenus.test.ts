/*
 * Checks that a page can't make `buildContextMenuTemplate` do unbounded work.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildContextMenuTemplate } from './contextMenus.ts';

test("the items and labels of a page's menu are limited", () => {
  const item = { id: 'a', label: 'x'.repeat(1e6) };
  const wide = buildContextMenuTemplate(Array(1e6).fill(item), () => {});
  assert.equal(wide.length, 500);
  assert.equal(wide[0]?.label?.length, 500);
  let deep: object = item;
  // The first item is followed first, so 500 nested levels use up `room` and end the recursion.
  for (let i = 0; i < 1e5; i++) deep = { id: 'a', label: 'a', submenu: [deep, item] };
  assert.equal(buildContextMenuTemplate([deep], () => {}).length, 1);
});
