import { log } from '@corvel/log';
import { type WindowsFiles, windowsFiles } from '@corvel/windows-files';
import type { LocalSealer } from '../gm/local-sealer';
import { GmIntegrityError } from '../gm/object-format';

export type AreaFiles = Pick<WindowsFiles, 'readIfExists' | 'writeFileAtomic' | 'rename'>;

/** A file that doesn't pass its check, and never will. A card or a disk that fails is something else, and throws. */
export const DAMAGED = Symbol('damaged');

/** The files of a conversation area: JSON, sealed under the area's key. */
export class SealedJson {
  constructor(
    private readonly sealer: Pick<LocalSealer, 'seal' | 'open'>,
    private readonly files: AreaFiles = windowsFiles,
  ) {}

  /** Null without such a file. */
  async read(path: string, context: string): Promise<unknown> {
    const sealed = await this.files.readIfExists(path);
    if (!sealed) return null;
    let plaintext: Uint8Array | undefined;
    try {
      plaintext = await this.sealer.open(sealed, context);
      return JSON.parse(new TextDecoder().decode(plaintext));
    } catch (error) {
      if (error instanceof GmIntegrityError || error instanceof SyntaxError) return DAMAGED;
      throw error;
    } finally {
      plaintext?.fill(0);
    }
  }

  /** Whole or not at all. */
  async write(path: string, context: string, value: object): Promise<void> {
    const plaintext = Buffer.from(JSON.stringify(value));
    try {
      await this.files.writeFileAtomic(path, await this.sealer.seal(plaintext, context));
    } finally {
      plaintext.fill(0);
    }
  }

  moveAside(path: string): Promise<void> {
    return moveAside(path, this.files);
  }
}

/** Makes way for a new file or folder. Nothing is deleted. */
export async function moveAside(path: string, files: Pick<AreaFiles, 'rename'>): Promise<void> {
  log.warn('[conversation] local data cannot be read, and are kept under another name');
  await files.rename(path, `${path}.unreadable-${Date.now()}`);
}
