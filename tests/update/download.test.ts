/*
 * Tests `downloadResumable` against a real HTTP server on this machine, with a new folder and
 * server for each test. A test leaves a partial file, or has a download break off, queues mishaps
 * for the coming requests and downloads. It then compares up to three things: the result, the
 * "Range" headers that the server saw, and the files left in the folder.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { toWindows, windowsFiles } from '@corvel/windows-files';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type DownloadRequest, downloadResumable } from '../../src/main/update/update-downloader';
import { type DownloadMishap, type InstallerServer, serveInstaller } from './installer-server';

/**
 * Random content, so that a piece written twice or at the wrong offset can't go unnoticed in the
 * comparison.
 */
const INSTALLER = randomBytes(2 ** 20);
const PARTIAL = ['setup.exe.part', 'setup.exe.part.sha512'];

let folder: string;
let server: InstallerServer;
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'corvel-update-'));
  server = await serveInstaller(INSTALLER);
});
afterEach(() => {
  server.stop();
  rmSync(folder, { recursive: true });
});

const download = (more: Partial<DownloadRequest> = {}) =>
  downloadResumable({
    url: server.info.downloadUrl,
    destPath: toWindows(join(folder, 'setup.exe')),
    expectedSize: server.info.size,
    expectedSha512: server.info.sha512,
    ...more,
  });

/**
 * The second file names the offer that the bytes belong to, by its checksum. With another `owner`
 * the bytes must not be continued.
 */
function leave(bytes: Uint8Array, owner = server.info.sha512): void {
  writeFileSync(join(folder, 'setup.exe.part'), bytes);
  writeFileSync(join(folder, 'setup.exe.part.sha512'), owner);
}

const files = () => readdirSync(folder).sort();

function expectInstaller(): void {
  expect(files()).toEqual(['setup.exe']);
  expect(readFileSync(join(folder, 'setup.exe')).equals(INSTALLER)).toBe(true);
}

it('goes on where the connection broke off', async () => {
  server.mishaps.push('break-off');
  expect(await download()).toEqual({ ok: false, code: 'UPDATE_DOWNLOAD_INTERRUPTED' });
  const kept = readFileSync(join(folder, 'setup.exe.part')).length;
  const told: number[] = [];
  await download({ onProgress: ({ downloadedBytes }) => told.push(downloadedBytes) });
  // The first request has no range, the second begins at the length kept. Progress counts the kept
  // bytes too, so it ends at the full size.
  expect([server.ranges, told.at(-1)]).toEqual([[undefined, `bytes=${kept}-`], INSTALLER.length]);
  expectInstaller();
});

it('waits for a scanner that reads the fresh installer', async () => {
  const held = Object.assign(new Error('held'), { code: 'EBUSY' });
  // Two attempts find the file in use and the third reaches the real `rename`.
  const rename = vi.spyOn(windowsFiles, 'rename').mockRejectedValueOnce(held).mockRejectedValueOnce(held);
  await download().finally(() => rename.mockRestore());
  expectInstaller();
});

// An undefined owner falls back to the current offer's checksum. In the first case the server
// answers with the whole file although byte 100 was asked for, so the 100 bytes on disk must be
// dropped and not added to. Leftovers of another offer, or one byte too many, lead to a request
// without a range.
it.each<[string, Uint8Array, string | undefined, DownloadMishap[], (string | undefined)[]]>([
  ['a server without ranges', Buffer.alloc(100), undefined, ['no-ranges'], ['bytes=100-']],
  ['the beginning of another offer', Buffer.alloc(100), 'ab12', [], [undefined]],
  ['more than was offered', Buffer.alloc(INSTALLER.length + 1), undefined, [], [undefined]],
  ['all of it, without a request', INSTALLER, undefined, [], []],
])('gets the installer despite %s', async (_case, bytes, owner, mishaps, ranges) => {
  leave(bytes, owner);
  server.mishaps.push(...mishaps);
  expect(await download()).toMatchObject({ ok: true });
  expect(server.ranges).toEqual(ranges);
  expectInstaller();
});

// A size of 0 stands for unknown, so the complete leftover isn't recognized. The request from byte
// 1048576 gets a 416, and both files have to go, or each further attempt would ask the same again.
it('doesn’t ask for ever for what lies behind the end of a file of unknown size', async () => {
  leave(INSTALLER);
  expect([await download({ expectedSize: 0 }), files()]).toEqual([
    { ok: false, code: 'UPDATE_HTTP_416' },
    [],
  ]);
  await download({ expectedSize: 0 });
  expectInstaller();
});

/**
 * `\1` demands the same digits for the file and for the stream.
 */
const MISMATCH = /^size=1048576 sha512=([0-9a-f]{16}) stream=\1 resumedFrom=100$/;

// Whatever may still be continued stays on disk. After a wrong checksum both files go, since
// continuing could not mend the bytes already there.
it.each<[string, DownloadMishap[], Partial<DownloadRequest>, unknown, string[]]>([
  ['UPDATE_HTTP_503', [503], {}, undefined, PARTIAL],
  ['UPDATE_NETWORK_ERROR', [], { url: 'http://127.0.0.1:1/' }, undefined, PARTIAL],
  ['UPDATE_EMPTY_BODY', [], { fetch: async () => new Response(null) }, undefined, PARTIAL],
  ['UPDATE_SIZE_MISMATCH', [], { expectedSize: 2 ** 21 }, 'size=1048576', PARTIAL],
  ['UPDATE_CHECKSUM_MISMATCH', ['garbled'], {}, expect.stringMatching(MISMATCH), []],
])('ends with %s', async (code, mishaps, more, detail, left) => {
  leave(INSTALLER.subarray(0, 100));
  server.mishaps.push(...mishaps);
  expect([await download(more), files()]).toEqual([{ ok: false, code, detail }, left]);
});

it('stops reading an answer that has no end', async () => {
  // Chunks of 1000 bytes without end: after the third, 3000 exceeds the expected 2500 and reading
  // must stop, or the download would go on for ever.
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(1000)) });
  const result = await download({ expectedSize: 2500, fetch: async () => new Response(endless) });
  expect(result).toEqual({ ok: false, code: 'UPDATE_SIZE_MISMATCH', detail: 'size=3000' });
});
