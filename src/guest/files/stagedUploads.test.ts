/*
 * Runs the staged-file lookup against a real folder tree on disk, which is built once when the
 * module loads and is shared by the tests. A helper reduces each result to the real paths or,
 * after a refusal, to the error text, so that tables of names and folders can be matched against
 * patterns. The last test adds links and folders of its own beside the shared ones, and the whole
 * tree is removed at the end.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { resolveStagedUploadFilesMetadata, type StagedUploadOptions } from './stagedUploads.ts';

const MIB = 1024 * 1024;
/**
 * Results hold real paths. Where the system's temporary folder lies behind a link, as on macOS,
 * the expected paths would not match without `realpathSync`.
 */
const base = realpathSync(mkdtempSync(join(tmpdir(), 'uploads-test-')));
after(() => rmSync(base, { recursive: true }));

const folderOf = (id: string, root = base) => join(root, 'brain', id, 'browser_sandbox', 'uploads');
const uploads = folderOf('one');
mkdirSync(join(uploads, 'sub'), { recursive: true });
for (const name of ['a.txt', 'sub/b.txt', '..notes']) writeFileSync(join(uploads, name), 'text');
// `full` is exactly at the limit for one file and `fuller` one byte over it. `big` fits alone, but
// named three times it makes 120 MiB, over the total of 100 MiB.
for (const [name, size] of [
  ['full', 50 * MIB],
  ['fuller', 50 * MIB + 1],
  ['big', 40 * MIB],
] as const) {
  writeFileSync(join(uploads, name), '');
  // Extends the empty file to its size without writing that much data.
  truncateSync(join(uploads, name), size);
}
// Both links lead to places inside the folder, so they are refused for being links and not for
// where they end.
symlinkSync('a.txt', join(uploads, 'link'));
symlinkSync('sub', join(uploads, 'linked'));

const ask = (names: unknown, options: StagedUploadOptions = {}, folder = uploads) => {
  const result = resolveStagedUploadFilesMetadata(folder, names, options);
  return result.ok ? result.files.map(({ realPath }) => realPath) : result.error;
};

test('a staged file is found by its relative and absolute path', () => {
  const plain = ['a.txt', ' ./a.txt', 'uploads/a.txt', 'browser_sandbox/uploads/a.txt'];
  for (const name of [...plain, join(uploads, 'a.txt')]) {
    assert.deepEqual(ask([name]), [join(uploads, 'a.txt')], name);
  }
  assert.deepEqual(ask(['sub\\b.txt', 'full']), [
    join(uploads, 'sub/b.txt'),
    join(uploads, 'full'),
  ]);
});

test('the agent reads why a file is refused, and what to do instead', () => {
  // `sub/../a.txt` is refused although it leads back to a staged file. The `-other` folder begins
  // with the same text as the uploads folder but isn't inside it.
  const refusals: [name: unknown, refusal: RegExp][] = [
    ['', /must be a non-empty filename string/],
    [7, /must be a non-empty filename string/],
    ['a\0', /must not contain NUL bytes/],
    ['~/a.txt', /^External host path "~\/a.txt" is sandbox-blocked/],
    ['FILE:///etc/passwd', /^External host path/],
    ['../a.txt', /^Path traversal/],
    ['sub/../a.txt', /^Path traversal/],
    ['/etc/passwd', /^Host path "\/etc\/passwd" is outside browser_sandbox\/uploads/],
    [`${uploads}-other/a.txt`, /^Host path/],
    ['uploads/', /^Invalid staged upload filename/],
    ['sub/missing', new RegExp(`^File "sub/missing" is not staged .*to "${uploads}/sub/missing"`)],
    ['link', /^Symbolic link "link" is not allowed/],
    ['linked/b.txt', /^Symbolic link/],
    ['a.txt/b', /traverses non-directory segment "a.txt"$/],
    ['sub', /is not a regular file$/],
    ['fuller', /^Upload file "fuller" is 52428801 bytes, exceeding the 50 MiB limit$/],
    ['..notes', /resolves outside browser_sandbox\/uploads$/],
  ];
  for (const [name, refusal] of refusals) assert.match(String(ask([name])), refusal);
});

test('callers can lower the size limits of uploads, but not raise them', () => {
  const many = Array(65).fill('a.txt');
  // The count is checked before the folder.
  assert.match(String(ask(many, { maxFileCount: 100 }, '/none')), /more than 64 files .*got 65/);
  assert.match(String(ask(['a.txt', 'a.txt'], { maxFileCount: 1 })), /more than 1 files/);
  assert.match(String(ask(['a.txt'], { maxFileBytes: 3 })), /exceeding the 3-byte limit/);
  // Limits that aren't positive are ignored, so `full` passes at the default 50 MiB. A refusal
  // would be a text much longer than 1.
  assert.equal(ask(['full'], { maxFileBytes: -1, maxTotalBytes: 0 }).length, 1);
  assert.match(
    String(ask(['big', 'big', 'big'])),
    /^Combined upload size \(125829120 bytes\) exceeds the 104857600-byte total limit$/,
  );
});

test('staged files must lie in the real uploads folder of the conversation', () => {
  const linkedRoot = join(base, 'elsewhere');
  symlinkSync(base, linkedRoot);
  // A link above `brain` is accepted, and the result holds the real path.
  assert.deepEqual(ask(['a.txt'], {}, folderOf('one', linkedRoot)), [join(uploads, 'a.txt')]);
  // `two` is itself a link, at a level that must be a real folder, while `three` lacks its
  // `uploads` folder.
  symlinkSync(join(base, 'brain', 'one'), join(base, 'brain', 'two'));
  mkdirSync(dirname(folderOf('three')), { recursive: true });

  const refusals: [folder: string, refusal: RegExp, options?: StagedUploadOptions][] = [
    ['', /is not configured/],
    ['brain/one/browser_sandbox/uploads', /^Invalid sandboxUploadsDir path/],
    [`${uploads}/../uploads`, /must not contain relative traversal segments/],
    [folderOf('x', '/Brackwell/src/cloud'), /must not reside inside a Pellwick workspace/],
    ['/brain/uploads', /missing brain\/<rillowId>\/browser_sandbox\/uploads hierarchy$/],
    [dirname(uploads), /path must end with/],
    [uploads, /path must end with/, { expectedConversationId: 'two' }],
    [folderOf('two'), /rejects symlink or non-directory segment/],
    [folderOf('three'), /directory does not exist/],
  ];
  for (const [folder, refusal, options] of refusals) {
    assert.match(String(ask(['a.txt'], options, folder)), refusal);
    // The same folders do no harm when no files are named.
    assert.deepEqual(ask([], options, folder), []);
  }
});
