import { log } from '@corvel/log';
import { type WindowsFiles, windowsFiles, windowsPath } from '@corvel/windows-files';
import { cardFolder, deriveCardScopeId } from '../card-scope';
import { serialChain } from '../order/serial-chain';
import { ifExists } from '../user-files/file-errors';
import type { DataAreas } from './data-area';

/** The jobs of a card stay behind, and the cloud space lies with the service. */
export const CARD_SCOPED_AREAS = ['space', 'vault', 'conversation'] as const;
export type CardScopedArea = (typeof CARD_SCOPED_AREAS)[number];

/** "no-original": the old card has left nothing. "put-back": not moved, or back again, because another area failed. */
export type AreaOutcome = 'moved' | 'no-original' | 'target-not-empty' | 'failed' | 'put-back';
export type AdoptionOutcome = Record<CardScopedArea, AreaOutcome>;

export type FolderPort = Pick<WindowsFiles, 'readdir' | 'rename' | 'rmdir' | 'flushFolder'>;

/**
 * The folders that cards have on this computer. A replacement card takes over its predecessor's by renaming them:
 * nothing is copied, decrypted or deleted. Areas count one by one, so after an end in the middle the rest is offered.
 */
export class LocalData {
  private readonly inTurn = serialChain();

  constructor(
    private readonly installDir: string,
    private readonly areas: DataAreas,
    private readonly files: FolderPort = windowsFiles,
  ) {}

  /** Whether the card's folder has entries. Fails when the folder is there and can't be listed. */
  async hasAreaData(area: CardScopedArea, cardSn: string): Promise<boolean> {
    return Boolean((await this.entriesOf(area, cardSn))?.length);
  }

  async hasUnusedArea(cardSn: string): Promise<boolean> {
    for (const area of CARD_SCOPED_AREAS) if (!(await this.isInUse(area, cardSn))) return true;
    return false;
  }

  /** Whether the old card has left something in an area that the new one doesn't use. */
  async canAdopt(oldSn: string, newSn: string): Promise<boolean> {
    for (const area of CARD_SCOPED_AREAS) {
      if ((await this.hasLeft(area, oldSn)) && !(await this.isInUse(area, newSn))) return true;
    }
    return false;
  }

  /** False when it failed, and nothing has moved. An area that the new card uses stays, and is no failure. */
  async adoptLocalData(oldSn: string, newSn: string): Promise<boolean> {
    try {
      return !Object.values(await this.adoptCardScopedData(oldSn, newSn)).includes('failed');
    } catch (error) {
      log.warn('[recovery] the data of the earlier card stays where it is', error);
      return false;
    }
  }

  /** Moves every area that can be moved, or none. */
  adoptCardScopedData(oldSn: string, newSn: string): Promise<AdoptionOutcome> {
    return this.inTurn(async () => {
      const outcome: AdoptionOutcome = {
        space: 'no-original',
        vault: 'no-original',
        conversation: 'no-original',
      };
      if (deriveCardScopeId(oldSn) === deriveCardScopeId(newSn)) return outcome;
      const due: CardScopedArea[] = [];
      for (const area of CARD_SCOPED_AREAS) {
        if (!(await this.hasLeft(area, oldSn))) continue;
        if (await this.isInUse(area, newSn)) outcome[area] = 'target-not-empty';
        else due.push(area);
      }
      await this.whileClosed(
        due,
        { from: oldSn, to: newSn },
        async () => void Object.assign(outcome, await this.moveAll(due, oldSn, newSn)),
      );
      const told = CARD_SCOPED_AREAS.map((area) => `${area}=${outcome[area]}`).join(' ');
      log.info(`[recovery] this computer's data of the earlier card, for the replacement card: ${told}`);
      return outcome;
    });
  }

  private whileClosed(
    [area, ...others]: CardScopedArea[],
    cards: { from: string; to: string },
    move: () => Promise<void>,
  ): Promise<void> {
    if (area === undefined) return move();
    const inner = () => this.whileClosed(others, cards, move);
    return this.areas[area]?.whileClosed?.(inner, cards) ?? inner();
  }

  private async moveAll(
    due: CardScopedArea[],
    oldSn: string,
    newSn: string,
  ): Promise<Partial<AdoptionOutcome>> {
    const outcome: Partial<AdoptionOutcome> = {};
    const renamed: [from: string, to: string][] = [];
    const rename = async (from: string, to: string) => {
      await this.files.rename(from, to);
      renamed.unshift([from, to]);
    };
    // The drive last: with its folder in place it is the new card's, and nothing may be put back any more.
    for (const area of due.toReversed()) {
      try {
        outcome[area] = await this.move(area, oldSn, newSn, rename);
      } catch (error) {
        log.warn(`[recovery] the folder of "${area}" could not be moved`, error);
        for (const [from, to] of renamed) {
          await this.files.rename(to, from).catch((fault) => log.error('[recovery] not put back', fault));
        }
        return Object.fromEntries(due.map((each) => [each, each === area ? 'failed' : 'put-back']));
      }
    }
    // Else a power cut would give them back to the old card, and the new one would begin with an empty vault.
    for (const area of due) {
      await this.files
        .flushFolder(windowsPath.dirname(cardFolder(this.installDir, area, newSn)))
        .catch((error) => log.warn(`[recovery] the folder of "${area}" may not outlast a power cut`, error));
    }
    return outcome;
  }

  private async move(
    area: CardScopedArea,
    oldSn: string,
    newSn: string,
    rename: FolderPort['rename'],
  ): Promise<AreaOutcome> {
    // Only now that the area is closed can nothing be put into it any more.
    if (await this.isInUse(area, newSn)) return 'target-not-empty';
    const target = cardFolder(this.installDir, area, newSn);
    const entries = await this.entriesOf(area, newSn);
    if (entries?.length === 0) await this.files.rmdir(target);
    else if (entries !== null) await rename(target, `${target}.unused-${Date.now().toString(36)}`);
    await rename(cardFolder(this.installDir, area, oldSn), target);
    return 'moved';
  }

  /** The records of a drive that was never built are nothing. Messages are something, though the service has them too. */
  private hasLeft(area: CardScopedArea, oldSn: string): Promise<boolean> {
    return area === 'space' ? this.isInUse(area, oldSn) : this.hasAreaData(area, oldSn);
  }

  /** Whether it must not make way for an earlier card's. */
  private async isInUse(area: CardScopedArea, cardSn: string): Promise<boolean> {
    // The area first: it may still have to bring files of an earlier version into the folder.
    const isInUse = (await this.areas[area]?.isInUse?.(cardSn)) ?? true;
    return (await this.hasAreaData(area, cardSn)) && isInUse;
  }

  /** Null: no such folder. */
  private async entriesOf(area: CardScopedArea, cardSn: string): Promise<string[] | null> {
    return ifExists(this.files.readdir(cardFolder(this.installDir, area, cardSn)), null);
  }
}
