import { isCount } from '@corvel/contract';
import { bareFileName, shortFileName } from '@corvel/windows-files';
import { FILE_MAX_BYTES } from '#shared/conversation';
import { splitFileName } from '#shared/vault-names';
import { type ConvFileMeta, parseFileMeta } from '../gm/message-seal';
import { cipherSizeOf } from '../gm/object-format';
import { isChunkSize } from './message-client';

/** What a sender says of a file, as far as it can be believed: the name goes into a dialog and into the vault. */
export function receivedFileMeta(json: string): ConvFileMeta | null {
  const meta = parseFileMeta(json);
  if (!meta) return null;
  const { size, cipherSize, chunkSize } = meta;
  const fits = isCount(size) && size <= FILE_MAX_BYTES && cipherSize === cipherSizeOf(size);
  return fits && isChunkSize(chunkSize) ? { ...meta, ...plainName(meta.name) } : null;
}

function plainName(sent: string): { name: string; ext: string } {
  const last = sent.split(/[\\/]/).at(-1)!;
  const name = bareFileName(shortFileName(last).replace(/[.\s]+$/, ''));
  return { name, ext: splitFileName(name).ext };
}
