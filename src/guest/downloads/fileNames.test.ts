/*
 * Checks the naming and format rules on tables of inputs and expected results, without touching
 * the disk. Agents and users have separate rules: an agent's file names are reduced to a few plain
 * characters, a user's keep spaces and other scripts. Both go through the same numbering, which
 * must not undo the length limits.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { utf8Length } from '../../util/utf8.ts';
import {
  buildCollisionFilename,
  sanitizeDownloadFilename,
  sanitizeHumanDownloadFilename,
} from './fileNames.ts';
import { isBlockedAgentDownloadFormat, isExecutableDownloadPath } from './formats.ts';

const CJK = '报告书';

test('a file name that a page suggests becomes a safe one', () => {
  // The limit is 128 characters: 124 and `.pdf`, or `a.` and 126 of a long extension. Cutting can
  // bring out a reserved name: `con` with 130 underscores ends as `con`, so the prefix has to be
  // decided after the cut.
  const agentNames = [
    ['  ../../etc/My Report (final).PDF ', 'My_Report_final_.PDF'],
    ['C:\\Users\\me\\a.txt', 'a.txt'],
    ['...hidden', 'hidden'],
    ['con.txt', 'dl_con.txt'],
    ['COM1', 'dl_COM1'],
    ['com10.txt', 'com10.txt'],
    ['', 'download.bin'],
    ['///', 'download.bin'],
    [`${CJK}.txt`, 'txt'],
    [`${'a'.repeat(200)}.pdf`, `${'a'.repeat(124)}.pdf`],
    [`con${'_'.repeat(130)}a.pdf`, 'dl_con.pdf'],
    [`a.${'b'.repeat(200)}`, `a.${'b'.repeat(126)}`],
  ] as const;
  for (const [raw, name] of agentNames) assert.equal(sanitizeDownloadFilename(raw), name, raw);

  // The emoji takes two UTF-16 units, of which the stem's limit of 124 leaves room for one, so it
  // is dropped whole rather than split.
  const humanNames = [
    ['Q3 report: final?.pdf', 'Q3 report_ final_.pdf'],
    ['a\tb\nc  d\u2028e.txt', 'abc d e.txt'],
    ['\u202Efdp.exe', 'fdp.exe'],
    [' ..hidden. ', 'hidden'],
    ['CON .txt', 'dl_CON .txt'],
    ['<>:"|?*', '_'],
    ['..', 'download.bin'],
    [`${CJK}.txt`, `${CJK}.txt`],
    [`${'a'.repeat(123)}😀a.txt`, `${'a'.repeat(123)}.txt`],
  ] as const;
  for (const [raw, name] of humanNames) assert.equal(sanitizeHumanDownloadFilename(raw), name, raw);
});

test('a file name that exists gets a number and stays within the length limit', () => {
  // The number goes before the last extension, and the stem makes room for it: 122 + `_1` + `.pdf`
  // and 120 + ` (1)` + `.pdf` are both 128.
  const names = [
    ['report.pdf', 1, 'report_1.pdf', 'report (1).pdf'],
    ['archive.tar.gz', 2, 'archive.tar_2.gz', 'archive.tar (2).gz'],
    ['README', 3, 'README_3', 'README (3)'],
    [`${'a'.repeat(124)}.pdf`, 1, `${'a'.repeat(122)}_1.pdf`, `${'a'.repeat(120)} (1).pdf`],
  ] as const;
  for (const [name, count, agentName, humanName] of names) {
    assert.equal(buildCollisionFilename(name, count, true), agentName);
    assert.equal(buildCollisionFilename(name, count, false), humanName);
  }
});

test('file names of many bytes fit every file system, also with a number', () => {
  // Only 94 characters, so the limit on characters lets it pass, but 274 bytes, as each of the 90
  // takes three.
  const name = sanitizeHumanDownloadFilename(`${'书'.repeat(90)}.pdf`);
  // At least 70 must remain, so that the name isn't cut much further than the 240 bytes demand.
  assert.match(name, /^书{70,}\.pdf$/);
  for (const each of [name, buildCollisionFilename(name, 999, false)]) {
    assert.ok(utf8Length(each) <= 240, each);
    assert.match(each, /\.pdf$/);
  }
});

test('agents can’t download files that run something when they are opened', () => {
  // Case, trailing dots and spaces, and parameters of the type must not hide a format. A harmless
  // name doesn't outweigh a blocked type.
  const blocked = [
    ['report.PDF.exe '],
    ['page.HTML.'],
    ['C:\\a\\run.js'],
    ['app.apk'],
    ['invoice.pdf', 'text/html; charset=utf-8'],
    ['a', ' Application/X-SH ;a'],
    ['a', 'image/svg+xml'],
    ['a', 'application/vnd.some.package-archive'],
  ] as const;
  for (const [name, type] of blocked) assert.ok(isBlockedAgentDownloadFormat(name, type), name);
  // A leading dot alone makes no extension, and an extension counts in the last part of a path
  // only.
  const allowed = [['.bashrc'], ['notes.txt', 'text/plain'], ['a.exe/b.pdf', ''], ['']] as const;
  for (const [name, type] of allowed) assert.ok(!isBlockedAgentDownloadFormat(name, type), name);
  // A narrower rule than the one for agents: `.html` is blocked there but isn't executable here.
  const paths = ['/a/b.dmg ', '/a/b.SH', '/a/b.html', '/a/b.py', ''];
  assert.deepEqual(paths.map(isExecutableDownloadPath), [true, true, false, false, false]);
});
