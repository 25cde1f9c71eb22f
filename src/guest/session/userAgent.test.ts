import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stripGuestShellUserAgentToken } from './userAgent.ts';

const ENGINE = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko)';
const BROWSER = 'Chrome/140.0.1.2 Safari/537.36';

test('Electron’s token is removed from the user agent, unless that would leave the official browser’s', () => {
  const cases: [userAgent: string, cleaned: string][] = [
    [
      `${ENGINE} Hub/1.0 Chrome/140.0.1.2 Electron/45.8.3 Safari/537.36`,
      `${ENGINE} ${BROWSER} Hub/1.0`,
    ],
    [
      `${ENGINE} Hub/1.0 Beta/2 Chrome/140.0.1.2 electron/45 Safari/537.36 Last/3`,
      `${ENGINE} ${BROWSER} Hub/1.0 Beta/2 Last/3`,
    ],
    [`Electron/45  ${ENGINE}  ${BROWSER} Hub/1.0`, `${ENGINE} ${BROWSER} Hub/1.0`],
    ['NotElectron/45', 'NotElectron/45'],
    ...[`${ENGINE} Chrome/140.0.1.2 Electron/45.8.3 Safari/537.36`, ' ', 'Electron/45'].map(
      (kept): [string, string] => [kept, kept],
    ),
  ];
  for (const [userAgent, cleaned] of cases) {
    assert.equal(stripGuestShellUserAgentToken(userAgent), cleaned);
  }
});
