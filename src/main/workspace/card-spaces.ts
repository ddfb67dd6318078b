import { spaceFileName, type WorkspaceClientDeps } from '@corvel/client-workflows';
import { windowsPath } from '@corvel/windows-files';
import { cardFolder } from '../card-scope';
import { CardSpace } from './card-space';
import { migrateLegacyFlat, stripColon } from './layout';
import { FsRegistryStore, namesIn, type WorkspaceFiles } from './stores';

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

  /** The first time it makes the card's folder, and throws when that fails. */
  forCard(serial: string): CardSpace {
    let space = this.opened.get(serial);
    if (!space) {
      const { files, client } = this.deps;
      const folder = this.folderOf(serial);
      files.mkdirSync(folder);
      migrateLegacyFlat(serial, folder, this.deps);
      space = new CardSpace(serial, { ...client, installDir: folder }, files);
      this.opened.set(serial, space);
    }
    return space;
  }

  hasSpace(serial: string): boolean {
    return this.deps.files.existsSync(this.folderOf(serial)) && this.forCard(serial).space() !== undefined;
  }

  /** Nothing is ever built or mounted over such a file. */
  hasUnregisteredSpaceFile(serial: string): boolean {
    const { installDir, files } = this.deps;
    const folder = this.folderOf(serial);
    const hasFile =
      namesIn(folder, files).some((name) => name.toLowerCase().endsWith('.vhdx')) ||
      files.existsSync(windowsPath.join(installDir, spaceFileName(serial)));
    return hasFile && (!files.existsSync(folder) || this.forCard(serial).registered() === undefined);
  }

  /** Whether the card's folder holds a space that may have anything in it. */
  isInUse(serial: string): boolean {
    return this.hasSpace(serial) || this.hasUnregisteredSpaceFile(serial);
  }

  /** The letters in every card's full copy, whatever its other copies say. */
  registeredLetters(): string[] {
    const { installDir, files } = this.deps;
    const area = windowsPath.join(installDir, 'space');
    return namesIn(area, files).flatMap((name) => {
      const read = new FsRegistryStore(windowsPath.join(area, name), files).read('full');
      if (!read.ok || read.copy.kind !== 'full') return [];
      return read.copy.partitions.map(({ driveLetter }) => stripColon(driveLetter));
    });
  }

  private folderOf(serial: string): string {
    return cardFolder(this.deps.installDir, 'space', serial);
  }
}
