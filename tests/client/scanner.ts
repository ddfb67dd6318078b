import { windowsFiles } from '@corvel/windows-files';
import { expect, vi } from 'vitest';

/** What Windows answers about a file that another program holds. */
export const heldError = (path?: string) =>
  Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY', path });

/**
 * A scanner reads the files whose Windows paths match, from the moment they are there until it `leaves`. Windows neither
 * moves nor deletes them, and opens them for no writer.
 */
export function startScanner(files: RegExp) {
  const { open, rename, unlink } = windowsFiles;
  const unlessHeld = <T>(path: string, work: () => Promise<T>) =>
    files.test(path) && windowsFiles.existsSync(path) ? Promise.reject(heldError(path)) : work();
  const renames = vi
    .spyOn(windowsFiles, 'rename')
    .mockImplementation((from, to) => unlessHeld(from, () => rename(from, to)));
  const others = [
    vi.spyOn(windowsFiles, 'unlink').mockImplementation((path) => unlessHeld(path, () => unlink(path))),
    vi
      .spyOn(windowsFiles, 'open')
      .mockImplementation((path, flags) =>
        flags === 'r' ? open(path, flags) : unlessHeld(path, () => open(path, flags)),
      ),
  ];
  return {
    /** Settles when somebody has tried to move a file. */
    inTheWay: () => vi.waitFor(() => expect(renames).toHaveBeenCalled(), { timeout: 30_000, interval: 20 }),
    leaves: () => {
      for (const spy of [renames, ...others]) spy.mockRestore();
    },
  };
}
