/** The power fails in the middle of what the client and its card alone have to keep. */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { eventually } from '../client/eventually';
import { ask, openDrive, PIN, signUp, startInService, verifyPin } from '../client/in-service';
import { replaceCard } from '../setup/ended-adoption';
import { exportedBytes, importBytes, vaultIsReady } from '../vault/client-vault';
import { life, reachDrive } from './life';

const OTHER_PIN = '86427531';

const ALONE = { hasService: false };

type File = [name: string, content: string];

function expectFiles(folder: string, files: readonly File[]): void {
  // A file adds one complaint or, through the empty list, none. Zeros are told apart because a
  // name can reach the disk before its content does.
  const lost = files.flatMap(([name, content]) => {
    if (!readdirSync(folder).includes(name)) return `${name} is gone`;
    const found = readFileSync(join(folder, name), 'utf8');
    return found === content ? [] : `${name} holds ${found.includes('\0') ? 'zeros' : 'something else'}`;
  });
  if (lost.length > 0) throw new Error(`in the drive ${lost.join(', ')}`);
}

life('a drive that opens, takes a file and closes', ALONE, async (computer) => {
  const client = await computer.startClient(startInService);
  // The sizes grow with the number: file 0 holds 2 characters, file 29 holds '29 ' 14,501 times,
  // which makes 43,503.
  const files = Array.from({ length: 30 }, (_, n): File => [`${n}.txt`, `${n} `.repeat(n * 500 + 1)]);
  for (const [name, content] of files) writeFileSync(join(client.drives.folder('M')!, name), content);
  // Closes the drive that was just filled, so that opening it falls within the time of the cuts.
  await client.restart();
  const cuts = await computer.cutsDuring<File>(async (confirmed) => {
    const drive = await openDrive(client);
    // This file was there before. Confirming it only brings a cut at the moment when the drive has
    // opened.
    confirmed(files[0]!);
    const letter: File = ['letter.txt', 'dear all'];
    // Flushed before it is confirmed: without that, the system might still hold the content back,
    // and its loss would say nothing about the drive.
    writeFileSync(join(drive, letter[0]), letter[1], { flush: true });
    confirmed(letter);
    // Part of the work, so that cuts also fall while the drive closes.
    await client.stop();
  });
  return computer.lossesAfter(cuts, async ([client], confirmed) =>
    expectFiles(await openDrive(client!), [...files, ...confirmed]),
  );
});

life('a vault that takes files', ALONE, async (computer) => {
  const client = await computer.startClient(startInService);
  await vaultIsReady(client);
  const cuts = await computer.cutsDuring<{ id: string; text: string }>(async (confirmed) => {
    for (const text of ['one', 'two', 'three']) {
      const { id } = await importBytes(client, `${text}.txt`, text);
      confirmed({ id, text });
    }
  });
  return computer.lossesAfter(cuts, async ([client], confirmed) => {
    await verifyPin(client!);
    await vaultIsReady(client!);
    // Only files whose import was confirmed before the cut are demanded. After an earlier cut the
    // list is empty, and the vault merely has to open.
    for (const { id, text } of confirmed) expect(String(await exportedBytes(client!, id))).toBe(text);
  });
});

life('a new PIN', ALONE, async (computer) => {
  const client = await computer.startClient(startInService);
  await client.restart();
  await verifyPin(client);
  const cuts = await computer.cutsDuring<string>(async (confirmed) => {
    const pins = { currentPin: PIN, newPin: OTHER_PIN };
    expect(await ask(client, 'settings.changePin', pins)).toEqual({ ok: true });
    confirmed(OTHER_PIN);
  });
  // `pin` is undefined if the cut came before the change was confirmed. Either PIN may hold then,
  // so the old one is tried first and the new one after it; the card must accept one of them.
  return computer.lossesAfter(cuts, async ([client], [pin]) => {
    if (pin) return verifyPin(client!, pin);
    await verifyPin(client!, PIN).catch(() => verifyPin(client!, OTHER_PIN));
  });
});

life('a sign-out', ALONE, async (computer) => {
  const client = await computer.startClient();
  await signUp(client);
  const cuts = await computer.cutsDuring<'signed out'>(async (confirmed) => {
    await ask(client, 'settings.logout');
    confirmed('signed out');
  });
  return computer.lossesAfter(cuts, async ([client], [isOut]) => {
    const { authState } = await eventually(async () => {
      const state = await ask(client!, 'account.state');
      // A pending state is no answer yet, so it is asked for again.
      expect(state.authState).not.toBe('pending');
      return state;
    });
    // Before the confirmation both outcomes are right; afterwards only a user who is signed out.
    if (isOut && authState === 'Authenticated') throw new Error('whoever had signed out is signed in');
  });
});

life("a replacement card that takes over the old one's data", ALONE, async (computer) => {
  const client = await computer.startClient();
  await signUp(client);
  writeFileSync(join(await reachDrive(client), 'letter.txt'), 'dear all');
  await vaultIsReady(client);
  const { id } = await importBytes(client, 'will.txt', 'all to the cat');
  await replaceCard(client);
  // Nothing is confirmed here, because the old data existed before the work: they must survive
  // each cut, wherever it falls in the takeover.
  const cuts = await computer.cutsDuring(async () => {
    expect(await ask(client, 'activation.activate')).toEqual({ ok: true, localData: 'adopted' });
  });
  return computer.lossesAfter(cuts, async ([client]) => {
    // The cut can leave the card before, within or after its setup, so whatever is still missing
    // is done first.
    expectFiles(await reachDrive(client!), [['letter.txt', 'dear all']]);
    await ask(client!, 'recovery.verify');
    await vaultIsReady(client!);
    expect(String(await exportedBytes(client!, id))).toBe('all to the cat');
  });
});
