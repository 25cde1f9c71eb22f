import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { ensureCertificate } from '../standins/languageServer/certificate.ts';
import { keyPathOf } from '../standins/languageServer/script.ts';
import { Hub, type HubOptions } from './hub.ts';

const signedIn = 'document.body.innerText.includes("Signed in")';

describe('a running Hub', () => {
  // Shared by the tests of this group, which run one after the other. Each must leave a single
  // window with a working page for the next.
  let hub: Hub;
  let page: number;
  before(async () => {
    hub = await Hub.start();
    page = await hub.page();
  });
  after(() => hub.quit());

  test('its page signs in with a one-time token, and no token is in a log, address or command line', async () => {
    await hub.until('the page to sign in', () => hub.evaluate(page, signedIn));
    const events = hub.serverEvents();
    const requests = events.filter((event) => event.event === 'request');
    // Signing in may ask for a token once only. A retry that isn't needed would show up here as a
    // second request.
    assert.equal(requests.filter(({ url }) => url === '/auth/mint').length, 1);
    const start = events.find((event) => event.event === 'start');
    const admin = start?.env.VELMORA_SERVER_CSRF_TOKEN ?? '';
    assert.match(admin, /^[\w-]{36}$/);
    const address = await hub.evaluate<string>(page, 'location.href');
    // The admin token may reach the server through its environment, but not through its arguments,
    // which other programs on the computer can list.
    for (const open of [start?.args.join(' '), hub.output, address])
      assert.ok(!open?.includes(admin));
    assert.match(hub.output, /#t=REDACTED/);
  });

  test('the window shows the title of its page, cut to 25 characters', async () => {
    const titleFor = async (title: string) => {
      await hub.evaluate(page, `void (document.title = ${JSON.stringify(title)})`);
      const shown = title.slice(0, 25);
      // Only the first 25 characters are awaited, so a title with a wrong ending is still returned
      // and fails the comparison below. For 26 times `y`, the wait is for 25 of them, and the full
      // title must be those 25 and three dots.
      return hub.until(title, async () => {
        const [window] = await hub.ask('windows');
        return window?.title.startsWith(shown) && window.title;
      });
    };
    assert.equal(await titleFor('x'.repeat(25)), 'x'.repeat(25));
    assert.equal(await titleFor('y'.repeat(26)), `${'y'.repeat(25)}...`);
  });

  test('links to other servers open in the system browser, and the window keeps its page', async () => {
    const before = await hub.evaluate(page, 'location.href');
    const opened = async () => (await hub.ask('opened')).map(({ target }) => target);
    const links = {
      'location.href = "https://elsewhere.example/a"': 'https://elsewhere.example/a',
      'open("https://elsewhere.example/b")': 'https://elsewhere.example/b',
      'Object.assign(document.createElement("a"), { target: "_blank", href: "https://elsewhere.example/c" }).click()':
        'https://elsewhere.example/c',
      'location.href = "mailto:someone@elsewhere.example"': 'mailto:someone@elsewhere.example',
    };
    for (const [code, target] of Object.entries(links)) {
      await hub.evaluate(page, `void (${code})`);
      // Waiting for each target before the next link is used fixes the order in which the whole
      // list is compared at the end.
      await hub.until(target, async () => (await opened()).includes(target));
    }
    await hub.evaluate(page, 'void (location.href = "file:///etc/passwd")');
    assert.equal(await hub.evaluate(page, 'location.href'), before);
    // The list is compared as a whole, so it also proves that the `file:` address was not handed
    // to the system.
    assert.deepEqual(await opened(), Object.values(links));
    // Neither `open` nor the `_blank` link may have left a second window behind.
    assert.equal((await hub.ask('windows')).length, 1);
  });

  test("a page can't reach a loopback server with another certificate", async () => {
    const certificate = join(hub.userData, 'foreign.pem');
    ensureCertificate(certificate);
    const files = { cert: readFileSync(certificate), key: readFileSync(keyPathOf(certificate)) };
    let requests = 0;
    const server = createServer(files, (_request, response) => response.end(String(++requests)));
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const { port } = server.address() as AddressInfo;
    // With `no-cors`, a server's answer needs no CORS headers to fulfil the promise. So "refused"
    // means that the connection failed, not that the answer was withheld from the page.
    const attempt = `fetch("https://127.0.0.1:${port}/", { mode: "no-cors" }).then(() => "answered", () => "refused")`;
    assert.equal(await hub.evaluate(page, attempt), 'refused');
    // The connection must break during the TLS handshake, before the server sees a request.
    assert.equal(requests, 0);
    server.close();
  });

  test('a second launch ends at once and brings the window to the front', async () => {
    const [window] = await hub.ask('windows');
    await hub.ask('act', window?.id ?? 0, 'minimize');
    // The same user data folder is what makes this a second launch of the running Hub instead of
    // an independent one.
    const second = new Hub({ userData: hub.userData });
    assert.equal(await second.ended(), 0);
    assert.match(second.output, /^\S+ is running already, and has been told of this start\.\n$/);
    await hub.until('the window to come back', async () => {
      const [shown] = await hub.ask('windows');
      return shown?.focused && !shown.minimized;
    });
  });
});

test('a quit stops the server, also one that ignores SIGTERM', async () => {
  for (const ignoreSigterm of [false, true]) {
    const hub = await Hub.start({ server: { ignoreSigterm } });
    const start = hub.serverEvents().find((event) => event.event === 'start');
    assert.equal(await hub.quit(), 0);
    // Signal 0 only asks whether the process exists, and throws if it doesn't. Without a start
    // event the id would be 0, which stands for the test's own process group, so nothing would
    // throw and the test would fail.
    assert.throws(() => process.kill(start?.pid ?? 0, 0), 'the server has ended');
    assert.equal(/Sending SIGKILL/.test(hub.output), ignoreSigterm);
  }
});

test('a quit while the server starts shows no error, and ends the server', async () => {
  const hub = new Hub({ server: { noPortLine: true } });
  // The quit must come after the server process exists, or there would be no child to end.
  const { pid } = await hub.until('the server', () =>
    hub.serverEvents().find((event) => event.event === 'start'),
  );
  assert.equal(await hub.quit(), 0);
  assert.deepEqual(hub.errorBoxes, []);
  assert.throws(() => process.kill(pid, 0), 'the server has ended');
});

test('Ctrl+C in the terminal reaches only the application, which then ends its children', async () => {
  // Windows has no process groups.
  const hub = await Hub.start({ settings: { platform: 'linux' } });
  // Ctrl+C reaches a whole process group, so no lasting child may be in the application's.
  await hub.until('a group of its own', () => {
    // Group 0 means the group of `pgrep` itself, which it inherits from this test. With `-P`, it
    // lists just those children of the application that are still in that group, and no output
    // means that none is left.
    const children = spawnSync('pgrep', ['-g', '0', '-P', String(hub.process.pid)]);
    return children.stdout.length === 0;
  });
  // The signal goes to the application alone, as its children would no longer get it from the
  // terminal.
  hub.process.kill('SIGINT');
  assert.equal(await hub.ended(), 0);
});

test('after the application was killed, it starts again with the same user data', async () => {
  const first = await Hub.start();
  first.process.kill('SIGKILL');
  // The first process must be gone, or the second start would find it running and end at once.
  await once(first.process, 'exit');
  const second = await Hub.start({ userData: first.userData });
  assert.equal(await second.quit(), 0);
});

test("the user is told if the folder for user data can't be written", async (t) => {
  // A plain file in place of the parent folder makes the creation fail with ENOTDIR for every
  // user, whereas missing permissions wouldn't stop an administrator.
  const file = join(mkdtempSync(join(tmpdir(), 'hub-test-')), 'a file');
  writeFileSync(file, '');
  t.after(() => rmSync(dirname(file), { recursive: true }));
  const hub = new Hub({ userData: join(file, 'data') });
  await assert.rejects(hub.ended(), /broke down with 1/);
  assert.match(
    hub.output,
    /^ERROR: The folder for user data can't be written:\n.*\n\nENOTDIR[^\n]*\n$/,
  );
});

/**
 * The cases fail at successive stages: the program isn't there, it is there but can't be executed,
 * or it runs and then ends with code 3, which the message must repeat.
 */
const FAILURES: { name: string; options: HubOptions; title: string; text: RegExp }[] = [
  {
    name: 'a missing executable',
    options: { env: { PARLUNE_LANGUAGE_SERVER_BIN: '/nowhere/quorvane-ls' } },
    title: 'Binary not found',
    text: /^Quorvane language server not found at:\n\/nowhere\/quorvane-ls\n\n/,
  },
  {
    name: 'a file that can not be run',
    options: { env: { PARLUNE_LANGUAGE_SERVER_BIN: join(import.meta.dirname, 'hub.ts') } },
    title: 'Startup failed',
    text: /EACCES/,
  },
  {
    name: 'a server that ends early',
    options: { server: { exitAtStart: 3 } },
    title: 'Startup failed',
    text: /^Language server exited unexpectedly \(code=3, signal=null\)$/,
  },
];

for (const { name, options, title, text } of FAILURES) {
  test(`${name} is reported, then the Hub quits`, async () => {
    const hub = new Hub(options);
    assert.equal(await hub.ended(), 1);
    // One failure must give exactly one box, so whatever follows the first is collected and must
    // be empty.
    const [box, ...more] = hub.errorBoxes;
    assert.equal(box?.title, title, hub.output);
    assert.match(box?.content ?? '', text);
    assert.ok(hub.output.includes(box?.content ?? ''), 'the terminal shows it, too');
    assert.deepEqual(more, []);
  });
}

test('a page waits for its token if the server is slow', async () => {
  const hub = await Hub.start({ server: { deafForMs: 1_000, unavailable: 2 } });
  const page = await hub.page();
  // The script can fail while the page is still being loaded or replaced. That counts as "not
  // yet", so the polling goes on.
  await hub.until('the page to sign in', () => hub.evaluate(page, signedIn).catch(() => false));
  assert.equal(await hub.quit(), 0);
});

test('a page that was loaded without a token signs in later', async () => {
  const hub = await Hub.start({ server: { refusedMints: 1 } });
  const page = await hub.page();
  await hub.until('the page to sign in', () => hub.evaluate(page, signedIn).catch(() => false));
  assert.equal(await hub.quit(), 0);
});
