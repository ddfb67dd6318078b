import { windowsFiles } from '@corvel/windows-files';
import type { GmKeyring } from '../../gm/key-service';
import { type SerialChain, serialChain } from '../../order/serial-chain';
import { exists, unlinkIfExists } from '../../user-files/vault-fs';
import { Catalog } from './catalog';
import { orLater, reconcile } from './clean-up';
import { firstMeta } from './default-labels';
import { VaultClosedError, VaultReadError } from './errors';
import { Journal } from './journal';
import { MetaStore } from './meta-store';
import {
  keyOf,
  LIBRARY_FORMAT,
  type LibraryHeader,
  newId,
  VAULT_SCHEMA_VERSION,
  type VaultLayout,
  vaultLayout,
} from './schema';
import { type LibraryParts, VaultLibrary } from './vault-library';

/** One for each root: its openings and their changes never overlap, whichever of them is closed by now. */
const chains = new Map<string, SerialChain>();

type Stored = Omit<LibraryParts, 'inTurn' | 'nowIso'>;

/**
 * Opens the vault in this folder, or makes one where there is nothing of another. Fails with a `VaultReadError` when
 * its files can't be read; any other failure may pass. `mayCreate` is asked when a new vault's key is registered.
 */
export function openLibrary(
  root: string,
  ring: GmKeyring,
  { nowIso = () => new Date().toISOString(), mayCreate = (): boolean => true } = {},
): Promise<VaultLibrary> {
  const inTurn = chains.get(root) ?? serialChain();
  chains.set(root, inTurn);
  return inTurn(async () => {
    const layout = vaultLayout(root);
    const header = await headerOf(layout);
    const stored = await (header ? load(layout, ring, header) : create(layout, ring, nowIso(), mayCreate));
    const library = new VaultLibrary({ ...stored, inTurn, nowIso });
    if (!header) return library;
    await orLater(() => stored.journal.saveCheck());
    await reconcile(library);
    return library;
  });
}

/** Whether anything was ever put into it: until then it has only its key and the preset labels. */
export async function isUsed({ journal, contentDir }: VaultLayout): Promise<boolean> {
  return (await exists(journal)) || exists(contentDir);
}

/** null where a vault is to be made. */
async function headerOf(layout: VaultLayout): Promise<LibraryHeader | null> {
  if ((await exists(layout.creating)) && !(await isUsed(layout))) return null;
  const bytes = await windowsFiles.readIfExists(layout.header);
  if (bytes) return parseLibraryHeader(bytes);
  if (!(await exists(layout.meta)) && !(await isUsed(layout))) return null;
  throw new VaultReadError('missing', '库文件存在但 library.json 缺失（不新建覆盖）');
}

function parseLibraryHeader(bytes: Buffer): LibraryHeader {
  let header: Partial<LibraryHeader> | null;
  try {
    header = JSON.parse(bytes.toString());
  } catch (error) {
    throw new VaultReadError('schema', 'library.json 无法解析', error);
  }
  const { format, schemaVersion, libraryId, libKey } = header ?? {};
  const isWhole = [libraryId, libKey?.keyId, libKey?.wrap].every(
    (text) => typeof text === 'string' && text !== '',
  );
  if (format === LIBRARY_FORMAT && schemaVersion === VAULT_SCHEMA_VERSION && isWhole)
    return header as LibraryHeader;
  throw new VaultReadError('schema', `不支持的库格式 ${format} v${schemaVersion}`);
}

async function load(layout: VaultLayout, ring: GmKeyring, header: LibraryHeader): Promise<Stored> {
  const store = new MetaStore(layout, ring, keyOf(header.libKey), header.libraryId);
  const { catalog, journalSeq } = await store.load();
  const journal = new Journal(store);
  await journal.read(journalSeq);
  // Before anything is sealed: the object numbers of temporary files will be given out again.
  await windowsFiles.removeAtomicLeftovers(layout.root, 0);
  return { store, journal, catalog, journalSeq };
}

/** The mark stands from before the first file until after the last, so that an interrupted creation begins again. */
async function create(
  layout: VaultLayout,
  ring: GmKeyring,
  createdAt: string,
  mayCreate: () => boolean,
): Promise<Stored> {
  const libraryId = newId('lib');
  const { keyId, wrapSelf } = await ring.keys.createKey({ purpose: 'asset-lib', objectRef: libraryId });
  // If somebody else has signed in meanwhile the key is theirs, and this folder's card could never load it.
  if (!mayCreate()) throw new VaultClosedError();
  const header: LibraryHeader = {
    format: LIBRARY_FORMAT,
    schemaVersion: VAULT_SCHEMA_VERSION,
    libraryId,
    createdAt,
    libKey: { keyId, wrap: Buffer.from(wrapSelf).toString('base64url') },
  };
  const store = new MetaStore(layout, ring, keyOf(header.libKey), libraryId);
  const text = Buffer.from(JSON.stringify(firstMeta(libraryId, createdAt)));
  await windowsFiles.removeAtomicLeftovers(layout.root, 0);
  try {
    await windowsFiles.writeFileAtomic(layout.creating, '');
    await windowsFiles.writeFileAtomic(layout.header, JSON.stringify(header));
    await store.save([text]);
    await windowsFiles.unlink(layout.creating);
  } catch (error) {
    await orLater(async () => {
      for (const path of [layout.meta, layout.header, layout.creating]) await unlinkIfExists(path);
    });
    throw error;
  }
  return { store, journal: new Journal(store), catalog: await Catalog.parse(text), journalSeq: 0 };
}
