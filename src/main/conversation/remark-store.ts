import { recordOf } from '@corvel/contract';
import { log } from '@corvel/log';
import { windowsFiles, windowsPath } from '@corvel/windows-files';
import { normalizeRemark, type RemarkSaveResult } from '#shared/conversation';
import type { GmKeyring } from '../gm/key-service';
import { LocalKeyFileError, LocalKeyLostError, LocalSealer } from '../gm/local-sealer';
import { serialChain } from '../order/serial-chain';
import { failed } from '../results';
import { exists, listDir } from '../user-files/vault-fs';
import { MessageStore, READ_MARKS_PREFIX } from './message-store';
import { type AreaFiles, DAMAGED, moveAside, SealedJson } from './sealed-json';

const CONTEXT = 'cvl-conv-remarks-v2';
const REMARKS_FILE = 'remarks.enc';
const MESSAGES_FOLDER = 'messages';

/** By owner, then by the other person. */
type RemarkTable = ReadonlyMap<string, ReadonlyMap<string, string>>;

/** A card's conversation area on this computer: the owners' private names for others, and their messages. */
export class RemarkStore {
  private readonly path: string;
  private readonly messageStore: MessageStore;
  private readonly inTurn = serialChain();
  /** Null while the file is damaged. */
  private table: RemarkTable | null = null;
  private isClosed = false;

  private constructor(
    dir: string,
    private readonly json: SealedJson,
    private readonly ring: GmKeyring,
  ) {
    this.path = windowsPath.join(dir, REMARKS_FILE);
    this.messageStore = new MessageStore(windowsPath.join(dir, MESSAGES_FOLDER), json);
  }

  /** The ring is the store's from here on. A new area needs the server, to register its key as `scopeRef`. */
  static async open(dir: string, ring: GmKeyring, scopeRef: string, files: AreaFiles = windowsFiles) {
    const keyFiles = { read: files.readIfExists, write: files.writeFileAtomic };
    const openSealer = () => LocalSealer.open(dir, ring.card, ring.keys, scopeRef, keyFiles);
    try {
      const sealer = await openSealer().catch(async (error) => {
        if (!(error instanceof LocalKeyLostError || error instanceof LocalKeyFileError)) throw error;
        await moveAside(dir, files);
        return openSealer();
      });
      const store = new RemarkStore(dir, new SealedJson(sealer, files), ring);
      store.table = await store.readTable();
      return store;
    } catch (error) {
      await ring.keys.clear();
      throw error;
    }
  }

  /** False for a damaged table, until a remark is saved. */
  hasRemarks(): boolean {
    return this.table !== null;
  }

  get(ownerUserId: string, counterpartUserId: string): string | null {
    return this.table?.get(ownerUserId)?.get(counterpartUserId) ?? null;
  }

  set(ownerUserId: string, counterpartUserId: string, input: string | null): Promise<RemarkSaveResult> {
    return this.inTurn(async () => {
      if (this.isClosed) return failed('not-ready');
      const check = normalizeRemark(input);
      if (!check.ok) return failed(check.reason);
      const remark = check.value;
      const own = new Map(this.table?.get(ownerUserId));
      if (remark === null) own.delete(counterpartUserId);
      else own.set(counterpartUserId, remark);

      const stored = await this.writeTable(new Map(this.table).set(ownerUserId, own));
      if (stored === 'unknown') return { state: 'unknown' };
      if (!this.isClosed) this.table = stored;
      const isSaved = stored && (stored.get(ownerUserId)?.get(counterpartUserId) ?? null) === remark;
      return isSaved ? { state: 'saved', remark } : failed('not-saved');
    });
  }

  messages(): MessageStore {
    if (this.isClosed) throw new Error('remark store closed');
    return this.messageStore;
  }

  /** Closed at once. Settles when the writes under way have ended and the key has left the card. */
  async close(): Promise<void> {
    this.isClosed = true;
    this.table = null;
    await Promise.all([this.messageStore.close(), this.inTurn(async () => undefined)]);
    await this.ring.keys.clear();
  }

  /** Gives what is on disk afterwards: a write that has failed may have landed. */
  private async writeTable(table: RemarkTable): Promise<RemarkTable | null | 'unknown'> {
    const entries = [...table].map(([owner, remarks]) => [owner, Object.fromEntries(remarks)]);
    try {
      if (!this.table) await this.json.moveAside(this.path);
      await this.json.write(this.path, CONTEXT, Object.fromEntries(entries));
      return table;
    } catch (error) {
      log.warn('[conversation] the remarks could not be written', error);
      return this.readTable().catch(() => 'unknown' as const);
    }
  }

  private async readTable(): Promise<RemarkTable | null> {
    const json = await this.json.read(this.path, CONTEXT);
    if (json === DAMAGED) return null;
    const textsOf = (remarks: unknown) =>
      Object.entries(recordOf(remarks)).filter(
        (entry): entry is [string, string] => typeof entry[1] === 'string',
      );
    const owners = Array.isArray(json) ? [] : Object.entries(recordOf(json));
    return new Map(owners.map(([owner, remarks]) => [owner, new Map(textsOf(remarks))]));
  }
}

/** Whether an area holds what only this computer has. Its key and its messages come by themselves. */
export async function isAreaInUse(dir: string): Promise<boolean> {
  const names = await listDir(windowsPath.join(dir, MESSAGES_FOLDER));
  return (
    names.some((name) => name.startsWith(READ_MARKS_PREFIX)) || exists(windowsPath.join(dir, REMARKS_FILE))
  );
}
