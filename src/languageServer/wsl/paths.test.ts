/*
 * Runs a table of Windows paths through the translation for a window connected to `Ubuntu`, then
 * one path the other way. A string is the expected path and a pattern the expected error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { distroToWindowsPath, windowsToDistroPath } from './paths.ts';

test('paths of Windows folders are translated for the distribution', () => {
  // The optional third value says that the result must carry the warning about slow folders.
  const cases: [string, string | RegExp, boolean?][] = [
    [' /home/me ', '/home/me'],
    ['\\\\WSL$\\ubuntu\\home\\me', '/home/me'],
    ['\\\\wsl.localhost\\Ubuntu', '/'],
    [
      '\\\\wsl.localhost\\Debian\\home',
      /belongs to the WSL distro "Debian".*connected to "Ubuntu"/,
    ],
    ['C:', '/mnt/c/', true],
    ['D:\\code\\it', '/mnt/d/code/it', true],
    ['C:work', /^This location cannot be opened in WSL: C:work$/],
    [' work ', /^This location cannot be opened in WSL: {2}work $/],
    ['\\\\server\\share', /cannot be opened/],
  ];
  for (const [windowsPath, expected, isSlow = false] of cases) {
    const result = windowsToDistroPath(windowsPath, 'Ubuntu');
    if (typeof expected !== 'string') {
      // A path where an error was expected gives an empty text here, which none of the patterns
      // match.
      assert.match('error' in result ? result.error : '', expected);
      continue;
    }
    assert.ok('path' in result, windowsPath);
    assert.equal(result.path, expected);
    assert.equal(Boolean(result.warning), isSlow);
  }
  assert.equal(distroToWindowsPath('/home/me', 'Ubuntu'), '\\\\wsl.localhost\\Ubuntu\\home\\me');
});
