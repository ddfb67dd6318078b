import { type PartitionMeta, spaceFileName, type WorkspaceClientDeps } from '@corvel/client-workflows';
import { windowsPath } from '@corvel/windows-files';
import { cardFolder } from '../card-scope';
import { CardSpace, isFormatted } from './card-space';
import { migrateLegacyFlat, stripColon } from './layout';
import { FsRegistryStore, fileExists, hasName, namesIn, type WorkspaceFiles } from './stores';

export interface CardSpacesDeps {
  installDir: string;
  files: WorkspaceFiles;
  log(line: string): void;
  /** What the client of every card's folder works with. */
  client: Omit<WorkspaceClientDeps, 'installDir'>;
}

/** The space area of the installation folder. No question here waits, or asks the card. */
export class CardSpaces {
  private readonly opened = new Map<string, CardSpace>();

  constructor(private readonly deps: CardSpacesDeps) {}

  /** Makes no folder: that comes with the first record in it. Files of the earlier, flat layout are taken in. */
  forCard(serial: string): CardSpace {
    const known = this.opened.get(serial);
    if (known) return known;
    const { files, client } = this.deps;
    const folder = this.folderOf(serial);
    const space = new CardSpace(serial, { ...client, installDir: folder }, files);
    // What couldn't be moved now, since another program held it, say, is looked for again.
    if (migrateLegacyFlat(serial, folder, this.deps)) this.opened.set(serial, space);
    return space;
  }

  /**
   * The one rule of what a card has here. "unregistered": a space file that its registry doesn't vouch for, over which
   * nothing is ever built or mounted. Null: nothing that anybody could have put a file into.
   */
  holdingOf(serial: string): PartitionMeta | 'unregistered' | null {
    const registered = this.forCard(serial).registered();
    if (registered) return isFormatted(registered) ? registered : null;
    return this.hasSpaceFile(serial) ? 'unregistered' : null;
  }

  /** The letters in every card's full copy, whatever its other copies say. Never fails: a drive must be closed. */
  registeredLetters(): string[] {
    const { installDir, files } = this.deps;
    const area = windowsPath.join(installDir, 'space');
    const lettersOf = (name: string) => {
      const read = new FsRegistryStore(windowsPath.join(area, name), files).read('full');
      if (!read.ok || read.copy.kind !== 'full') return [];
      return read.copy.partitions.map(({ driveLetter }) => stripColon(driveLetter));
    };
    try {
      return namesIn(area, files).flatMap(lettersOf);
    } catch {
      return [];
    }
  }

  private hasSpaceFile(serial: string): boolean {
    const { installDir, files } = this.deps;
    return (
      hasName(this.folderOf(serial), (name) => name.toLowerCase().endsWith('.vhdx'), files) ||
      fileExists(windowsPath.join(installDir, spaceFileName(serial)), files)
    );
  }

  private folderOf(serial: string): string {
    return cardFolder(this.deps.installDir, 'space', serial);
  }
}
