/**
 * The vault of a whole client, by requests alone:
 *
 *   const client = await startInService();
 *   await vaultIsReady(client);                                  // also after each PIN
 *   const asset = await importBytes(client, 'a.pdf', bytes);
 *   expect(await exportedBytes(client, asset.id)).toEqual(bytes);
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import type { AssetWire, PickedVaultSource } from '#shared/vault';
import { eventually } from '../client/eventually';
import { type Asked, ask } from '../client/in-service';
import type { Client } from '../client/start-client';

/** Waits for the vault, and for the list of jobs. */
export async function vaultIsReady(client: Asked): Promise<void> {
  await eventually(async () => {
    expect((await ask(client, 'vault.status')).kind).toBe('ready');
    expect((await ask(client, 'tasks.snapshot')).kind).toBe('ready');
  });
}

/** Native path of the one vault on the client's computer. */
export function vaultFolder(client: Client): string {
  const area = join(client.drives.folder('D')!, 'vault');
  return join(area, readdirSync(area)[0]!);
}

/** A new, empty folder of the user's. */
export function userFolder(client: Client): string {
  const folder = join(client.folders.home, randomUUID());
  mkdirSync(folder);
  return folder;
}

/** Writes the file, and picks it in the dialog. */
export async function pickBytes(
  client: Client,
  fileName: string,
  bytes: Uint8Array | string,
  folder = userFolder(client),
): Promise<PickedVaultSource> {
  const path = join(folder, fileName);
  writeFileSync(path, bytes);
  client.dialogs.answer({ path });
  const pick = await ask(client, 'vault.pickSource');
  if (pick.state !== 'picked') throw new Error(`not picked: ${JSON.stringify(pick)}`);
  return pick;
}

export async function importBytes(
  client: Client,
  fileName: string,
  bytes: Uint8Array | string,
  folderId: string | null = null,
): Promise<AssetWire> {
  const { token, baseName } = await pickBytes(client, fileName, bytes);
  const result = await ask(client, 'vault.importPicked', { token, name: baseName, folderId });
  if (result.state !== 'completed') throw new Error(`not imported: ${JSON.stringify(result)}`);
  return result.asset;
}

export async function exportedBytes(client: Client, assetId: string): Promise<Buffer> {
  const folder = userFolder(client);
  client.dialogs.answer({ path: join(folder, 'copy') });
  const pick = await ask(client, 'vault.pickExport', { assetId });
  if (pick.state !== 'picked') throw new Error(`no target: ${JSON.stringify(pick)}`);
  expect(await ask(client, 'vault.exportPicked', { token: pick.token })).toEqual({ state: 'completed' });
  return readFileSync(join(folder, pick.fileName));
}
