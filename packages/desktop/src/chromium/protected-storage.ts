import { execFileSync } from 'node:child_process';
import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { flushFolderSync, windowsTool } from '@corvel/windows-files';
import type { ProtectedStorage } from '..';

const VERSION = 1;
const onWindows = process.platform === 'win32';

/** The system's own sealing for the signed-in user. Slow to call, so it serves for the one key only. */
function dataProtection(operation: 'Protect' | 'Unprotect', bytes: Uint8Array): Buffer {
  const script = `Add-Type -AssemblyName System.Security
    $bytes = [Convert]::FromBase64String([Console]::In.ReadLine())
    $result = [Security.Cryptography.ProtectedData]::${operation}($bytes, $null, 'CurrentUser')
    [Console]::Write([Convert]::ToBase64String($result))`;
  const output = execFileSync(windowsTool('powershell.exe'), ['-NoProfile', '-Command', script], {
    input: `${Buffer.from(bytes).toString('base64')}\n`,
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  const result = Buffer.from(output.toString(), 'base64');
  if (result.length === 0) throw new Error('the system does not seal for this user');
  return result;
}

/**
 * Small secrets under a key that lies in the user's own folder. On Windows the system seals that key for the user;
 * elsewhere only they can read the file, and it counts only together with this computer's identity.
 */
export function createProtectedStorage(folder: () => string): ProtectedStorage {
  let cached: { folder: string; key: Buffer } | null = null;

  function key(): Buffer {
    const place = folder();
    if (cached?.folder !== place) {
      removeDrafts(place);
      const stored = readOrMake(join(place, 'protected-storage.key'));
      const secret = onWindows ? dataProtection('Unprotect', stored) : stored;
      const bound = hkdfSync('sha256', secret, onWindows ? '' : computerId(), 'corvel protected storage', 32);
      cached = { folder: place, key: Buffer.from(bound) };
    }
    return cached.key;
  }

  return {
    isAvailable: () => {
      try {
        return key().length > 0;
      } catch {
        return false;
      }
    },
    encrypt: (text) => {
      const nonce = randomBytes(12);
      const cipher = createCipheriv('aes-256-gcm', key(), nonce);
      const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return new Uint8Array(Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), content]));
    },
    decrypt: (bytes) => {
      if (bytes[0] !== VERSION || bytes.length < 29) throw new Error('not a protected value');
      const decipher = createDecipheriv('aes-256-gcm', key(), bytes.subarray(1, 13));
      decipher.setAuthTag(bytes.subarray(13, 29));
      return Buffer.concat([decipher.update(bytes.subarray(29)), decipher.final()]).toString('utf8');
    },
  };
}

function computerId(): string {
  for (const file of ['/etc/machine-id', '/var/lib/dbus/machine-id']) {
    try {
      const id = readFileSync(file, 'utf8').trim();
      if (id !== '') return id;
    } catch {
      // Try the next.
    }
  }
  return hostname();
}

/** Of a run that was killed while it made the key: they hold one. */
function removeDrafts(folder: string): void {
  try {
    for (const name of readdirSync(folder)) {
      if (/^protected-storage\.key\.\d+\.tmp$/.test(name)) rmSync(join(folder, name));
    }
  } catch {
    // No folder yet, or the next start tries again.
  }
}

function readOrMake(file: string): Buffer {
  try {
    return readFileSync(file);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  const folder = dirname(file);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  // Whole from the start, and never replaced: whatever was protected under an earlier key would be lost.
  const draft = `${file}.${process.pid}.tmp`;
  try {
    const secret = randomBytes(32);
    const stored = onWindows ? dataProtection('Protect', secret) : secret;
    writeFileSync(draft, stored, { mode: 0o600, flush: true });
    linkSync(draft, file);
    flushFolderSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  } finally {
    rmSync(draft, { force: true });
  }
  return readFileSync(file);
}
