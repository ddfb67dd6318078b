/*
 * Takes a user's whole way through the client on a `WindowsComputer`, from registration to a
 * second start. `walk` does the steps in order on one computer, and each builds on what the
 * earlier ones left there. `mainRoad` races it against a time limit and the signals that end a
 * program, reports the step that failed, and removes the computer in either case. Between steps,
 * the names visible in the user's folder show whether the drive and the vault give anything away.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import { windowsPath } from '@corvel/windows-files';
import { expect } from 'vitest';
import type { TaskView } from '#shared/tasks';
import { eventually } from '../client/eventually';
import { ask, PASSWORD, PHONE, PIN, signIn, spaceStatusIs, verifyPin } from '../client/in-service';
import { vaultIsReady } from '../vault/client-vault';
import { USER_FOLDER, WindowsComputer } from './computer';

const LIMIT_MS = 5 * 60_000;
const OK = { ok: true };
/**
 * Compared in this order and by base name, so a second copy anywhere in the user's folder makes
 * the list too long.
 */
const ON_THE_DRIVE = ['合同', '租约.txt'];
/**
 * Eight characters of three bytes each in UTF-8: the drive later has to report 24 used bytes.
 */
const LETTER = new TextEncoder().encode('租金每月一日付。');

/** Takes the path of Windows' node.exe, and gives whether all went well. */
export default async function mainRoad(node: string): Promise<boolean> {
  const computer = new WindowsComputer(node);
  let step = '';
  const begin = (next: string) => {
    step = next;
    console.log(`  ${step}`);
  };
  // Never resolves, only rejects. Listening to the signals keeps them from ending this process at
  // once, so the computer is still removed.
  const interrupted = new Promise<never>((_done, failed) => {
    setTimeout(() => failed(new Error(`not done after ${LIMIT_MS / 60_000} minutes`)), LIMIT_MS);
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => failed(new Error(signal)));
  });
  try {
    await Promise.race([walk(computer, begin), interrupted]);
    return true;
  } catch (error) {
    // The terminal has to be read here, because `remove` deletes the file it is kept in.
    console.error(`\nThe client's terminal:\n${computer.terminal()}\nFailed at "${step}":`, error);
    return false;
  } finally {
    await computer.remove();
  }
}

async function walk(computer: WindowsComputer, begin: (step: string) => void): Promise<void> {
  // Searches everything written since the computer was made, including the output of an earlier
  // start, and gives the matched text.
  const inTerminal = (words: RegExp) =>
    eventually(() => {
      const [found] = words.exec(computer.terminal()) ?? [];
      if (!found) throw new Error(`the terminal doesn't show ${words}`);
      return found;
    }, LIMIT_MS);
  /** Waits until nothing but these files and folders tells anybody of the letter. */
  const plainTracesAre = (names: string[]) =>
    eventually(() => {
      const paths = readdirSync(computer.userFolder, { recursive: true, encoding: 'utf8' });
      expect(paths.filter((path) => /合同|租约/.test(path)).map((path) => basename(path))).toEqual(names);
    });
  // Reads the variable `client` when called, so after the restart it speaks to the new client.
  const openDrive = async () => {
    await verifyPin(client);
    const opened = await ask(client, 'space.open', { explorer: false });
    expect(opened).toMatchObject({ status: { kind: 'open' } });
    await plainTracesAre(ON_THE_DRIVE);
  };

  begin('Windows starts');
  await computer.boot();

  begin('the client starts');
  let client = await computer.startClient();
  await inTerminal(/^\[service\]/m);

  begin('registration');
  expect(await ask(client, 'account.sendRegisterSms', { phone: PHONE })).toMatchObject(OK);
  // The lookbehind leaves the prefix out of the match: a line "[sms] code 123456" gives just
  // "123456".
  const smsCode = await inTerminal(/(?<=^\[sms\] .*)\b\d{6}$/m);
  expect(await ask(client, 'account.verifyRegisterSms', { phone: PHONE, smsCode })).toMatchObject(OK);
  expect(await ask(client, 'account.register', { phone: PHONE, password: PASSWORD })).toMatchObject(OK);
  // Registration leaves the user signed in; signing out first puts the new password to use.
  await ask(client, 'settings.logout');
  await signIn(client);

  begin('setup');
  await eventually(async () =>
    expect(await ask(client, 'activation.detect')).toMatchObject({ outcome: 'not-activated' }),
  );
  expect(await ask(client, 'activation.preparePin')).toEqual({ ok: true, mode: 'set' });
  expect(await ask(client, 'activation.setPin', { pin: PIN })).toEqual(OK);
  expect(await ask(client, 'activation.confirmRecoveryDisclosure')).toEqual(OK);
  expect(await ask(client, 'activation.activate')).toEqual(OK);
  const proposal = await ask(client, 'activation.precheckSpace');
  expect(await ask(client, 'activation.buildSpace', proposal)).toMatchObject(OK);
  await spaceStatusIs(client, { kind: 'open', drive: 'M:' });

  begin('a file into the vault, and from there to the drive');
  const path = `${USER_FOLDER}\\Documents\\租约 (1).txt`;
  writeFileSync(computer.nativePath(path), LETTER);
  await vaultIsReady(client);
  computer.dialogs.answer({ path });
  const source = await ask(client, 'vault.pickSource');
  const imported = await ask(client, 'vault.importPicked', { ...source, name: '租约', folderId: null });
  if (imported.state !== 'completed') throw new Error(`not imported: ${JSON.stringify(imported)}`);
  const assetId = imported.asset.id;
  // Fails if the import has taken the source away. With the source gone, no path may show the
  // names any more, though the vault holds the letter.
  rmSync(computer.nativePath(path));
  await plainTracesAre([]);

  // Not awaited yet: the request stays open until its dialog is answered, and the answer is made
  // from the path this dialog proposes. It is the second dialog, after the one for the source.
  const picking = ask(client, 'vault.pickWorkTarget', { assetId });
  await eventually(() => expect(computer.dialogs.shown).toHaveLength(2));
  // Windows' dialogs know the folder behind the drive, not its letter.
  const { dir, base } = windowsPath.parse(computer.dialogs.shown[1]!.path!);
  mkdirSync(computer.nativePath(`${dir}\\合同`));
  computer.dialogs.answer({ path: `${dir}\\合同\\${base}` });
  const target = await picking;
  // The dialog was answered with the folder behind the drive, and the client has to translate that
  // back to the drive's letter.
  expect(target).toMatchObject({ state: 'picked', location: 'M:\\合同' });
  const copied = await ask(client, 'vault.createWorkCopy', { ...target, name: '租约' });
  expect(copied).toEqual({ state: 'completed', fileName: '租约.txt' });
  await plainTracesAre(ON_THE_DRIVE);
  await eventually(async () =>
    expect(await ask(client, 'space.status')).toMatchObject({ capacity: { usedBytes: LETTER.length } }),
  );

  begin('the drive grows, once no program has a file of it open');
  const capacity = await ask(client, 'space.capacity');
  const option = capacity.state === 'ready' && capacity.options.find(({ ok }) => ok);
  if (!option) throw new Error(`the drive can't grow: ${JSON.stringify(capacity)}`);
  // A job that isn't listed yet fails the match and is looked for again.
  const growthIs = (state: Partial<TaskView>) =>
    eventually(async () => {
      const snapshot = await ask(client, 'tasks.snapshot');
      const growth = snapshot.kind === 'ready' && snapshot.tasks.find(({ kind }) => kind === 'space-grow');
      expect(growth).toMatchObject(state);
    });
  // Opened before the growth is asked for, so that the job meets a busy file and stops for the
  // user. Closing the editor doesn't set it going again; that takes the "resume" below.
  const closeEditor = await computer.openInEditor(`${dir}\\合同\\租约.txt`);
  const growth = await ask(client, 'space.growCapacity', { targetGiB: option.targetGiB });
  if (growth.state !== 'submitted') throw new Error(`no growth: ${JSON.stringify(growth)}`);
  await growthIs({ status: 'needs-action', reason: 'tasks.reason.space-busy' });
  // While the job waits, the drive must stay open with its files in place.
  await plainTracesAre(ON_THE_DRIVE);
  await closeEditor();
  await ask(client, 'tasks.control', { id: growth.taskId, action: 'resume' });
  await growthIs({ status: 'completed' });
  await plainTracesAre(ON_THE_DRIVE);

  begin('the card is pulled and put back');
  computer.card.pull();
  await plainTracesAre([]);
  computer.card.insert();
  await openDrive();

  begin('Ctrl+C');
  computer.pressCtrlC();
  // Zero means that the client shut down in order. The drive must be closed by then or soon after,
  // with no names left to see.
  expect(await client.ended).toBe(0);
  await plainTracesAre([]);

  begin('the next start');
  client = await computer.startClient();
  await openDrive();
  await vaultIsReady(client);
  // The same asset id still leads to the same bytes, so the vault has outlived the restart.
  expect(await ask(client, 'vault.preview', { assetId })).toMatchObject({ ok: true, bytes: LETTER });
}
