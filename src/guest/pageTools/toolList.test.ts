/*
 * Registers tools with `ToolList.add` and reads the list back to see what was refused, cleaned or
 * cut. As `add` reports nothing, a refusal shows only as a missing tool. Each test empties its
 * list before its second stage.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ToolList } from './toolList.ts';

const nested = (levels: number): object => (levels === 1 ? {} : { a: nested(levels - 1) });

test("a tool's texts reach the Hub page cleaned and cut", () => {
  const list = new ToolList();
  const add = (name: string, description = '', inputSchema?: unknown) =>
    list.add({ name, description, inputSchema });
  for (const name of [' ', 'x'.repeat(129), 'a\u200bb', 'a\u202eb', 'a\nb']) add(name);
  for (const schema of [null, [], nested(33), { a: 'x'.repeat(16_384) }]) add('schema', '', schema);
  assert.deepEqual(list.all, []);

  add('deep', '', nested(32));
  assert.equal(list.has('deep'), true);
  list.remove('deep');
  // Parsing makes `__proto__` an own key, which an object literal wouldn't. The second key takes
  // that form only once cleaned.
  const schema = JSON.parse('{"__proto__":{"a":1},"_\\u200b_proto__":1,"b\\n":["\\u202ec",2]}');
  list.add({
    name: 'clean',
    description: `a\tb\u200b${'é'.repeat(2_500)}`,
    inputSchema: schema,
    annotations: { readOnly: false },
  });
  // `a b` takes 3 bytes and each `é` 2, so 2,046 of them fill 4,095 of the 4,096 bytes.
  const description = `a b${'é'.repeat(2_046)}`;
  const inputSchema = { 'b ': ['c', 2] };
  assert.deepEqual(list.all, [{ name: 'clean', description, inputSchema, readOnlyHint: false }]);
});

test("a page can't exceed the limits of its tool list, but may replace tools", () => {
  const list = new ToolList();
  const add = (name: string, description: string) => list.add({ name, description });
  for (let count = 1; count <= 65; count++) add(`${count}`, 'old');
  // A full list still takes a replacement, which keeps the old tool's place.
  add('1', 'new');
  assert.equal(list.all.length, 64);
  assert.deepEqual([list.all[0], list.has('65')], [{ name: '1', description: 'new' }, false]);

  list.clear();
  const inputSchema = { a: 'x'.repeat(16_000) };
  // Each tool takes about 16,050 bytes, so 16 fit and a seventeenth would pass 262,144.
  for (let count = 1; count <= 20; count++) {
    list.add({ name: `${count}`, description: '', inputSchema });
  }
  const size = JSON.stringify(list.all).length;
  assert.ok(size <= 262_144 && size + 16_000 > 262_144, `${size}`);
});
