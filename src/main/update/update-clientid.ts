import { randomUUID } from 'node:crypto';
import { smallFiles, windowsPath } from '@corvel/windows-files';

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

/** Tells the update server one installation from another, and nothing about its user. Never fails. */
export function getOrCreateClientId(userDataDir: string): string {
  const path = windowsPath.join(userDataDir, 'update', 'client-id');
  const fresh = randomUUID();
  try {
    const stored = smallFiles.read(path)?.toString().trim() ?? '';
    if (UUID.test(stored)) return stored;
    smallFiles.replace(path, fresh);
  } catch {
    // It serves for this run; the next start tries again.
  }
  return fresh;
}
