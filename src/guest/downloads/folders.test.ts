/*
 * Checks which folders downloads may go to, and when a guest and its downloads count as the
 * agent's. The folder tests build real directories, files and links under a temporary folder,
 * because the validator looks at what is on disk as well as at the path's text. The tests of marks
 * use bare event emitters as pages and drive them through arming, release and destruction, in that
 * order. The last test writes a storage file and reads the user's folder back from it under the
 * path rules of a given platform.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { WebContents } from 'electron';
import { onGuestAgentControlArmed } from '../agentControl.ts';
import {
  getAgentControlReleasedAtMs,
  getArmedGuestDownloadDirectory,
  isGuestMarkedAgentControlled,
  recordAgentControlTombstone,
  setGuestAgentControlled,
  setGuestDownloadDirectory,
} from './agentMarks.ts';
import { HUMAN_DOWNLOAD_DIR_STORAGE_KEY, readConfiguredHumanDownloadsDir } from './humanFolder.ts';
import { assertTrailingSandboxSegments, validateBrainDownloadsDir } from './sandboxFolder.ts';

function temporaryFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'guest-folders-'));
  t.after(() => rmSync(folder, { recursive: true }));
  return folder;
}

test('an agent’s downloads can only go to a folder of its conversation', (t) => {
  const data = temporaryFolder(t);
  // Neither folder is created on disk, so the checks below also show that a folder which doesn't
  // exist yet is accepted.
  const inBrain = (...names: string[]) => join(data, 'brain', ...names);
  const downloads = inBrain('chat.1', 'browser_sandbox', 'downloads');
  const scratch = inBrain('chat_2', 'scratch');
  assert.equal(validateBrainDownloadsDir(`${downloads}/`), downloads);
  assert.equal(validateBrainDownloadsDir(scratch), scratch);
  // The hierarchy runs from the brain folder down to the download folder itself, outermost first.
  assert.deepEqual(assertTrailingSandboxSegments(downloads), {
    rillowId: 'chat.1',
    kind: 'sandbox-downloads',
    hierarchyDirs: [inBrain(), inBrain('chat.1'), inBrain('chat.1', 'browser_sandbox'), downloads],
  });
  // The path is well formed, but its conversation is chat_2 and not the expected chat_3.
  const other = { rillowId: 'chat_3', kind: 'scratch' } as const;
  assert.throws(() => assertTrailingSandboxSegments(scratch, other));

  const badTail = (path: string) =>
    `Invalid brainDownloadsDir "${path}": path must end with brain/<rillowId>/browser_sandbox/downloads or brain/<rillowId>/scratch`;
  const traversal = (path: string) =>
    `brainDownloadsDir must not contain relative traversal segments: "${path}"`;
  // Paths with dot segments are written as plain strings, since `join` would resolve them before
  // the validator saw them. `${scratch}/../scratch` would resolve to a permitted folder and is
  // refused all the same.
  const refused: [folder: unknown, message: string][] = [
    ['', 'brainDownloadsDir must be a non-empty string'],
    [7, 'brainDownloadsDir must be a non-empty string'],
    [`${scratch}\0`, 'brainDownloadsDir must not contain NUL bytes'],
    ['brain/a/scratch', 'brainDownloadsDir must be an absolute path: "brain/a/scratch"'],
    [`${scratch}/../scratch`, traversal(`${scratch}/../scratch`)],
    [`${data}/./brain/a/scratch`, traversal(`${data}/./brain/a/scratch`)],
    [`${data}/brain\\..\\scratch`, traversal(`${data}/brain\\..\\scratch`)],
    ...[
      ...[data, '/', join(data, 'Brain', 'a', 'scratch'), inBrain('a b', 'scratch')],
      ...[inBrain('a', 'browser_sandbox', 'uploads'), inBrain('scratch')],
    ].map((path): [string, string] => [path, badTail(path)]),
  ];
  for (const [folder, message] of refused) {
    assert.throws(() => validateBrainDownloadsDir(folder), { message });
  }
});

test('no level of an agent’s download folder may be a symbolic link or a file', (t) => {
  const data = temporaryFolder(t);
  const brain = join(data, 'brain');
  mkdirSync(join(brain, 'a'), { recursive: true });
  mkdirSync(join(brain, 'b'));
  writeFileSync(join(brain, 'a', 'scratch'), '');
  // The path refused below goes on to `downloads` behind this link, but the message must name the
  // link itself.
  symlinkSync(data, join(brain, 'b', 'browser_sandbox'));
  const linked = join(data, 'linked');
  symlinkSync(data, linked);
  const refused = [
    [join(brain, 'a', 'scratch'), `segment is not a directory: "${join(brain, 'a', 'scratch')}"`],
    [
      join(brain, 'b', 'browser_sandbox', 'downloads'),
      `rejects symbolic link segment: "${join(brain, 'b', 'browser_sandbox')}"`,
    ],
  ] as const;
  for (const [folder, refusal] of refused) {
    assert.throws(() => validateBrainDownloadsDir(folder), {
      message: `brainDownloadsDir ${refusal}`,
    });
  }
  // Folders above the agent's may be links of the user's.
  assert.ok(validateBrainDownloadsDir(join(linked, 'brain', 'c', 'scratch')));
});

/**
 * Marks are looked up by a guest's id, so each page gets a new one and no test sees another's
 * marks.
 */
let lastId = 1_000_000;
const guestPage = () =>
  Object.assign(new EventEmitter(), {
    id: ++lastId,
    // Stays false even after `destroyed` is emitted, so the tests signal a guest's end by the
    // event alone.
    isDestroyed: () => false,
  }) as unknown as WebContents;

test('a guest counts as the agent’s while it has the agent’s folder or mark, and its downloads a minute longer', (t) => {
  let now = 1_000_000;
  t.mock.method(performance, 'now', () => now);
  const armed: number[] = [];
  t.after(onGuestAgentControlArmed((id) => armed.push(id)));
  const folder = join(temporaryFolder(t), 'brain', 'a', 'scratch');
  const guest = guestPage();
  const { id } = guest;

  // Clearing a folder and a mark that were never set is no release, so no time is recorded.
  assert.equal(setGuestDownloadDirectory(guest, null), null);
  assert.equal(setGuestAgentControlled(guest, false), true);
  assert.equal(getAgentControlReleasedAtMs(id), undefined);

  setGuestDownloadDirectory(guest, folder);
  assert.throws(() => setGuestDownloadDirectory(guest, '/elsewhere'));
  assert.equal(setGuestDownloadDirectory(guest, `${folder}/`), folder);
  setGuestAgentControlled(guest, true);
  // Three calls armed the guest: the folder, the same folder with a slash, and the mark. The
  // refused folder and the two clearing calls before it announced nothing.
  assert.deepEqual(armed, [id, id, id]);
  assert.equal(getArmedGuestDownloadDirectory(id), folder);
  assert.equal(isGuestMarkedAgentControlled(id), true);
  assert.equal(getAgentControlReleasedAtMs(id), undefined);

  // The mark still holds the guest after its folder is gone, so the release dates from its
  // destruction at 1,030,000 and not from this call at 1,000,000.
  setGuestDownloadDirectory(guest, null);
  now = 1_030_000;
  guest.emit('destroyed');
  assert.equal(isGuestMarkedAgentControlled(id), false);
  assert.equal(getAgentControlReleasedAtMs(id), 1_030_000);
  // The minute excludes its end: 1,030,000 + 60,000 = 1,090,000 is already too late, one
  // millisecond earlier is not.
  assert.equal(getAgentControlReleasedAtMs(id, 1_089_999), 1_030_000);
  assert.equal(getAgentControlReleasedAtMs(id, 1_090_000), undefined);
});

test('downloads count as the agent’s for a minute after the end of a guest with an agent’s folder', () => {
  const guest = guestPage();
  setGuestDownloadDirectory(guest, '/data/brain/a/scratch');
  guest.emit('destroyed');
  assert.equal(getArmedGuestDownloadDirectory(guest.id), undefined);
  assert.ok(getAgentControlReleasedAtMs(guest.id));
  // An id of 0 leaves no record.
  recordAgentControlTombstone(0);
  assert.equal(getAgentControlReleasedAtMs(0), undefined);
});

test('the user’s download folder is used only if its path is absolute and plain', (t) => {
  const storage = join(temporaryFolder(t), 'app_storage.json');
  const read = (text: string, platform: NodeJS.Platform) => {
    writeFileSync(storage, text);
    return readConfiguredHumanDownloadsDir(storage, platform);
  };
  // The platform is passed in, so Windows paths are judged alike on any system. `C:Users` fails as
  // relative, while `\Users` counts as absolute and is refused for lacking a drive.
  const chosen: [platform: NodeJS.Platform, folder: unknown, taken: string | undefined][] = [
    ['linux', ' /home/me/./Downloads ', '/home/me/Downloads'],
    ['linux', '~/Downloads', undefined],
    ['linux', '/home/../etc', undefined],
    ['linux', '/a\0b', undefined],
    ['linux', ' ', undefined],
    ['linux', 7, undefined],
    ['win32', 'C:\\Users\\me', 'C:\\Users\\me'],
    ['win32', 'C:Users', undefined],
    ['win32', '\\Users', undefined],
    ['win32', '\\\\server\\share\\a', '\\\\server\\share\\a'],
  ];
  for (const [platform, folder, taken] of chosen) {
    const text = JSON.stringify({ [HUMAN_DOWNLOAD_DIR_STORAGE_KEY]: folder });
    assert.equal(read(text, platform), taken, text);
  }
  // `null` is valid JSON, but reading a key from it throws, which ends like a parse error. `{}`
  // parses and merely lacks the key.
  for (const text of ['', ' ', 'null', '{', '{}']) assert.equal(read(text, 'linux'), undefined);
  rmSync(storage);
  assert.equal(readConfiguredHumanDownloadsDir(storage), undefined);
});
