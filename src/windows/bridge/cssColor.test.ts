/*
 * Runs a table of colour texts through the parser and compares each result with the expected text,
 * or with undefined for a refused colour.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseCssColorToHex6 } from './cssColor.ts';

const colors: [text: string, hex: string | undefined][] = [
  [' #fafafa ', '#FAFAFA'],
  ['#abc', '#AABBCC'],
  ['rgb(255 0 0)', '#FF0000'],
  ['RGB(255,0,0)', '#FF0000'],
  ['rgb(300, 0, 0)', '#FF0000'],
  ['rgba( 1 , 2 , 3 , 1 )', '#010203'],
  ['rgb(0 0 0 / 100%)', '#000000'],
  ['rgba(0, 0, 0, 0.5)', undefined],
  ['rgb(0 0 0 / 99%)', undefined],
  ['rgb(0 0 0 / 1.2.3)', undefined],
  ['rgb(1.5, 2, 3)', undefined],
  ['rgb(10%, 2, 3)', undefined],
  ['rgb(1, 2)', undefined],
  ['rgb(1, 2, 3) x', undefined],
  ['red', undefined],
  ['hsl(0 0% 0%)', undefined],
  ['#abcd', undefined],
  ['#aabbccdd', undefined],
  ['', undefined],
];

test('only opaque colours with whole numbers become "#RRGGBB"', () => {
  // The text is the assertion's message, so a failure names the row that ended the loop.
  for (const [text, hex] of colors) assert.equal(parseCssColorToHex6(text), hex, text);
});
