/**
 * The power fails at once after something was put on the disk for good. Whole clients hardly show what was forgotten:
 * whatever any of their parts flushes next brings the system to write all that came before.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { smallFiles, toWindows, windowsFiles } from '@corvel/windows-files';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { createProtectedStorage } from '../../packages/desktop/src/chromium/protected-storage';
import { cardLevers } from '../../simulators/card/levers';
import { cardFolder } from '../../src/main/card-scope';
import { LocalData } from '../../src/main/recovery/adopt-local-data';
import { placeExclusive } from '../../src/main/user-files/vault-fs';
import { canCutPower, NO_POWER_DISK, PowerDisk } from './power-disk';

describe('outlasts a power cut', () => {
  // Made anew before each case. The helpers below read it at the time of the call, so they follow
  // the current disk.
  let disk: PowerDisk;
  const at = (name: string) => join(disk.folder, name);
  const windowsAt = (name: string) => toWindows(at(name));

  // Settling first keeps what a case has prepared out of the game, so that a loss can come from
  // the work alone. The cut follows as soon as the work resolves; another step in between could
  // flush what the work forgot.
  async function cutAfter(work: () => unknown): Promise<void> {
    disk.settle();
    await work();
    disk.goBackTo(disk.cut());
  }

  // A skip ends the hook here, so without a power disk nothing is created that would have to be
  // removed.
  beforeEach(({ skip }) => {
    skip(!canCutPower, NO_POWER_DISK);
    disk = new PowerDisk(16);
    onTestFinished(() => disk.remove());
  });

  it('what a card has confirmed', async () => {
    cardLevers(at('card')).insert();
    await cutAfter(() => cardLevers(at('card')).putIntoService('24681357'));
    // The levers are built again from the folder, so the answer does not come from an object that
    // lived through the cut.
    expect(cardLevers(at('card')).isInService()).toBe(true);
  });

  it.each([
    ['in one go', smallFiles.replace],
    ['while others go on', windowsFiles.writeFileAtomic],
  ])('a record that was replaced %s', async (_how, replace) => {
    // cutAfter settles this first text. After a replacement that was forgotten the record would
    // read 'old' again.
    writeFileSync(at('record'), 'old');
    await cutAfter(() => replace(windowsAt('record'), 'new'));
    expect(readFileSync(at('record'), 'utf8')).toBe('new');
  });

  it('the end of a record, such as a session or a PIN that is due', async () => {
    // The file has to be on the disk before the removal, or its absence afterwards would prove
    // nothing.
    writeFileSync(at('record'), '');
    await cutAfter(() => smallFiles.remove(windowsAt('record')));
    expect(existsSync(at('record'))).toBe(false);
  });

  it('the key of the small secrets', async () => {
    // A function, so that decrypting starts from a new storage over the same folder. The encrypted
    // secret itself stays in the test's memory; what the cut can take is the key.
    const storage = () => createProtectedStorage(() => at('user'));
    let secret: Uint8Array = Buffer.alloc(0);
    await cutAfter(() => {
      secret = storage().encrypt('secret');
    });
    expect(storage().decrypt(secret)).toBe('secret');
  });

  it("a finished file that has got its place among the user's", async () => {
    await cutAfter(async () => {
      // The content is flushed here, which leaves the new name as the thing at stake.
      writeFileSync(at('part'), 'a cat', { flush: true });
      expect(await placeExclusive(windowsAt('part'), windowsAt('photo.jpg'))).toBe(true);
    });
    expect(readFileSync(at('photo.jpg'), 'utf8')).toBe('a cat');
  });

  it("the lost card's folders, once its replacement has them", async () => {
    const vaultOf = (card: string) => cardFolder(windowsAt(''), 'vault', card);
    await windowsFiles.mkdir(vaultOf('OLD'));
    await windowsFiles.writeFile(`${vaultOf('OLD')}\\asset`, '');
    const unused = { verifyRecovery: async () => 'ok' as const, isInUse: async () => true };
    await cutAfter(async () => {
      const outcome = await new LocalData(windowsAt(''), { vault: unused }).adoptCardScopedData('OLD', 'NEW');
      expect(outcome).toMatchObject({ vault: 'moved' });
    });
    expect(await windowsFiles.readdir(vaultOf('NEW'))).toEqual(['asset']);
  });
});
