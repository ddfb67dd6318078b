import { isCount } from '@corvel/contract';
import { bareFileName } from '@corvel/windows-files';
import { FILE_MAX_BYTES } from '#shared/conversation';
import { splitFileName } from '#shared/vault-names';
import { type ConvFileMeta, parseFileMeta } from '../gm/message-seal';
import { cipherSizeOf } from '../gm/object-format';
import { isChunkSize } from './message-client';

/** The longest name of a file under Windows. A longer one loses its middle, so that its ending stays. */
const NAME_MAX_UNITS = 255;
const KEPT_END = 32;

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
  // Cut first: trimming takes seconds over a name made of thousands of dots.
  const short =
    last.length > NAME_MAX_UNITS ? last.slice(0, NAME_MAX_UNITS - KEPT_END) + last.slice(-KEPT_END) : last;
  const name = bareFileName(short.replace(/\p{Cs}/gu, '_').replace(/[.\s]+$/, ''));
  return { name, ext: splitFileName(name).ext };
}
