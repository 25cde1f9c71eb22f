import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';

const posix = { skip: process.platform === 'win32' && 'a POSIX shell does the work' };

/** An executable that leaves its name, its switches and its environment behind. */
const program = (name: string, padding = '') =>
  `#!/bin/sh\necho "${name} $* $ELECTRON_OZONE_PLATFORM_HINT $VMR_FAILED_UPDATE" > "$0.tmp"\nmv "$0.tmp" "$0.ran"\n#${padding}`;

for (const [what, padding, started] of [
  ['a downloaded update takes the place of the old version', '', 'new'],
  ['a copy that breaks off leaves the old version running', 'x'.repeat(100_000), 'old'],
] as const) {
  test(what, posix, async (t) => {
    const dir = mkdtempSync(join(tmpdir(), "it's a restart-"));
    t.after(() => rmSync(dir, { recursive: true, force: true }));
    const executable = join(dir, 'Hub.AppImage');
    const update = join(dir, 'update $(touch injected)');
    writeFileSync(executable, program('old'), { mode: 0o755 });
    writeFileSync(update, program('new', padding));

    const module = import.meta.resolve('./restartAfterQuit.ts');
    const script = `(await import(process.argv[1])).restartAfterQuit({ headless: true, downloadedFile: process.argv[2] })`;
    // No process started from here may write more than 32 blocks into a file.
    execFileSync(
      'sh',
      [
        '-c',
        'ulimit -c 0; ulimit -f 32; exec "$@"',
        'sh',
        process.execPath,
        ...['--input-type=module', '-e', script, module, update],
      ],
      { env: { ...process.env, APPIMAGE: executable }, cwd: dir },
    );
    const traces = `${executable}.ran`;
    for (let i = 0; i < 200 && !existsSync(traces); i++) await wait(50);
    assert.equal(
      readFileSync(traces, 'utf8'),
      `${started} --ozone-platform=headless --headless --disable-gpu --no-sandbox headless ${started === 'old' ? update : ''}\n`,
    );
    assert.deepEqual(
      readdirSync(dir).sort(),
      ['Hub.AppImage', 'Hub.AppImage.ran', 'update $(touch injected)'],
      'neither half a copy nor an injected file',
    );
  });
}
