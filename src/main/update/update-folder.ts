import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { sha512Hex, sizeOf } from './update-downloader';

const ARTIFACT = /^Corvel-Setup-(.+?)\.exe(\.part(?:\.sha512)?)?$/;

/** What updates keep on disk. Nothing here fails: an update can do without any of it. */
export class UpdateFolder {
  private readonly lastCheckPath: string;

  constructor(private readonly folder: string) {
    this.lastCheckPath = windowsPath.join(folder, 'last-check');
  }

  /** Only for a version that `parseSemver` accepts. */
  installerPath(version: string): string {
    return windowsPath.join(this.folder, `Corvel-Setup-${version}.exe`);
  }

  /** Whether that very installer is here already. A size of 0 is not known. */
  async holds({
    version,
    size,
    sha512,
  }: {
    version: string;
    size: number;
    sha512: string;
  }): Promise<boolean> {
    const path = this.installerPath(version);
    if (size > 0 && (await sizeOf(path)) !== size) return false;
    return (await sha512Hex(path).catch(() => null)) === sha512.toLowerCase();
  }

  /** Deletes installers and partial downloads, and leaves every other file alone. */
  async remove(isUnwanted: (artifact: { version: string; isPartial: boolean }) => boolean): Promise<void> {
    for (const name of await windowsFiles.readdir(this.folder).catch(() => [])) {
      const [, version, partial] = ARTIFACT.exec(name) ?? [];
      if (version === undefined || !isUnwanted({ version, isPartial: partial !== undefined })) continue;
      await windowsFiles.unlink(windowsPath.join(this.folder, name)).catch(() => undefined);
    }
  }

  async lastCheck(): Promise<number | undefined> {
    const text = (await windowsFiles.readText(this.lastCheckPath).catch(() => '')).trim();
    return text !== '' && Number.isFinite(Number(text)) ? Number(text) : undefined;
  }

  async noteCheck(atMs: number): Promise<void> {
    await windowsFiles.writeFileAtomic(this.lastCheckPath, String(atMs)).catch(() => undefined);
  }
}
