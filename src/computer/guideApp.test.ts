/*
 * Tables of inputs and expected results pin down how the bundle path and the name are derived,
 * mainly at the edges.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bundleNameFromPlist, bundlePathOf } from './guideApp.ts';

test('the path of the application is that of the outermost bundle around its executable', () => {
  // In the third case `/a.app` is passed over because `Contents` doesn't follow it. Relative paths
  // and empty or `..` parts give nothing.
  const cases: [string, string | undefined][] = [
    ['/Applications/Foo.app/Contents/MacOS/Foo', '/Applications/Foo.app'],
    ['/a/Foo.app/Contents/Helpers/Bar.app/Contents/MacOS/Bar', '/a/Foo.app'],
    ['/a.app/Foo.app/Contents/MacOS/Foo', '/a.app/Foo.app'],
    ['Applications/Foo.app/Contents/MacOS/Foo', undefined],
    ['/a//Foo.app/Contents/MacOS/Foo', undefined],
    ['/a/../Foo.app/Contents/MacOS/Foo', undefined],
    ['/.app/Contents/MacOS/Foo', undefined],
    ['/usr/bin/foo', undefined],
  ];
  for (const [path, bundle] of cases) assert.equal(bundlePathOf(path), bundle, path);
});

test("the application's name is read from its Info.plist", () => {
  const entry = (key: string, name: string) => `<key> ${key} </key>\n\t<string>${name}</string>`;
  // The display name wins even when it comes second. Entities are decoded once, so `&amp;#38;`
  // stays `&#38;`, and code 0 is left as written. An `é` takes two bytes, so 128 of them fill the
  // 256.
  const cases: [string, string][] = [
    [
      entry('CFBundleName', 'a') + entry('CFBundleDisplayName', 'B &amp;#38; C&#x41;&#0;'),
      'B &#38; CA&#0;',
    ],
    [entry('CFBundleDisplayName', ' \n ') + entry('CFBundleName', 'a\u0007b'), 'ab'],
    [entry('CFBundleName', 'é'.repeat(300)), 'é'.repeat(128)],
    [`bplist00${entry('CFBundleName', 'a')}`, ''],
    ['<key>CFBundleName</key><true/><string>a</string>', ''],
  ];
  for (const [plist, name] of cases) assert.equal(bundleNameFromPlist(plist), name);
});
