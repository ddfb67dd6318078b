/*
 * Lists folders for a file chooser and decides what a typed text means there. openChooser splits a
 * proposal into folder and name and climbs until a folder can be listed; follow resolves a text
 * against the folder on show and gives a new view, a file or a refusal. Both work with native
 * paths and read the disk afresh at each call. Failures of stat and readdir turn into null on the
 * way, so a missing or locked folder is an ordinary case.
 */
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { lookup } from '@corvel/i18n';
import { driveRoots, toNative, toWindows } from '@corvel/windows-files';
import type { FileQuestion } from './dialogs';
import type { ChooserStep, FileChoice, FolderView, Place } from './window-files';

const byName = new Intl.Collator('zh-CN', { numeric: true }).compare;

/**
 * Follows links: one to a folder counts as a folder, and one that leads nowhere gives null.
 */
const factsOf = (path: string) => stat(path).catch(() => null);

/** Null for what is no folder, or can't be read. */
async function viewOf(path: string): Promise<FolderView | null> {
  const found = await readdir(path, { withFileTypes: true }).catch(() => null);
  if (found === null) return null;
  // An entry describes a link itself, not its target, so links need a further look. A broken one
  // is listed as a file.
  const entries = await Promise.all(
    found
      .filter(({ name }) => !name.startsWith('.'))
      .map(async (entry) => ({
        name: entry.name,
        isFolder:
          (entry.isSymbolicLink() ? await factsOf(join(path, entry.name)) : entry)?.isDirectory() ?? false,
      })),
  );
  // The difference is -1 when only a is a folder, which puts it first; 0 for two of a kind passes
  // on to the names.
  entries.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName(a.name, b.name));
  return { path, trail: trailTo(path), entries };
}

/** Begins at the drive's letter, whatever folder stands behind that. */
function trailTo(path: string): Place[] {
  // Matches a drive's root alone: D:\ ends the trail as "D:", while D:\a goes on to its parent
  // first. Without a drive the trail ends at the root, which is its own parent.
  const drive = /^([A-Z]:)\\$/i.exec(toWindows(path))?.[1];
  if (drive || dirname(path) === path) return [{ name: drive ?? path, path }];
  return [...trailTo(dirname(path)), { name: basename(path), path }];
}

async function nearestView(path: string): Promise<FolderView> {
  const view = await viewOf(path);
  if (view) return view;
  return dirname(path) === path ? { path, trail: trailTo(path), entries: [] } : nearestView(dirname(path));
}

async function placesOf(documents: string): Promise<Place[]> {
  return [
    ...((await factsOf(documents)) ? [{ name: lookup('assets.kind.document'), path: documents }] : []),
    { name: basename(homedir()), path: homedir() },
    ...driveRoots().map((root) => ({ name: root.slice(0, 2), path: toNative(root) })),
  ];
}

/** What the chooser shows first: the proposed folder, or the nearest one above it that is there. */
export async function openChooser(
  { kind, path = '' }: Pick<FileQuestion, 'kind' | 'path'>,
  documents: string,
): Promise<FileChoice> {
  // A closing separator means a folder and no name. Otherwise the name's length is cut off below:
  // /a/b.txt gives b.txt and /a/. An empty proposal begins in the documents.
  const name = /[/\\]$/.test(path) ? '' : basename(path);
  return {
    label: lookup('cloud.rename.file-name'),
    emptyText: lookup('cloud.state.folder-empty'),
    places: await placesOf(documents),
    folder: await nearestView(resolve(documents, path.slice(0, path.length - name.length))),
    name,
    keepsName: kind === 'save',
  };
}

/**
 * A whole path in the text makes resolve ignore the folder. In the fallback ~ means the home
 * folder only alone or before a slash, so ~a stays a name.
 */
function pathOf(text: string, folder: string): string {
  try {
    return resolve(folder, toNative(text));
  } catch {
    // It names no drive.
    return resolve(folder, text.replace(/^~(?=\/|$)/, homedir));
  }
}

/** Where a name or a path leads from a folder: into another folder, to the file that is wanted, or nowhere. */
export async function follow(kind: FileQuestion['kind'], folder: string, text: string): Promise<ChooserStep> {
  const path = pathOf(text, folder);
  const facts = await factsOf(path);
  if (facts?.isDirectory()) {
    const view = await viewOf(path);
    return view
      ? { kind: 'folder', folder: view }
      : { kind: 'refused', text: lookup('assets.import.unreadable') };
  }
  if (kind === 'open')
    return facts ? { kind: 'file', path } : { kind: 'refused', text: lookup('assets.import.unreadable') };
  // The separator is looked for in the text because resolve drops it: "gone/" would otherwise pass
  // for a new file named gone.
  const hasFolder = !/[/\\]$/.test(text) && (await factsOf(dirname(path)))?.isDirectory();
  return hasFolder ? { kind: 'file', path } : { kind: 'refused', text: lookup('assets.import.folder-gone') };
}
