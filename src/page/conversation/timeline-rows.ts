/*
 * Turns messages and open sends into plain rows for a chat view, with text, time, status and
 * buttons already worked out. Messages go through a function that is made for one contact, one set
 * of actions and one moment, and that remembers the row of each item. Open sends get a new row at
 * each call. The buttons call back into the caller's actions; nothing is opened, saved or checked
 * here.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { TimelineItem } from '#shared/conversation';
import type { OpenSend } from './outbox';
import { formatMessageTime } from './times';

export interface ChatTool {
  key: 'save' | 'space' | 'vault';
  onClick: () => void;
  busy: boolean;
}

export interface ChatRow {
  /**
   * The message id, or the client message id behind "pending-" for an open send.
   */
  id: string;
  /** Of a message that the service has. */
  seq?: number;
  mine: boolean;
  text: string;
  /**
   * Empty for an open send.
   */
  time: string;
  /** It could not be decrypted. */
  muted?: boolean;
  senderName?: string;
  senderAvatar?: string;
  /**
   * The size is null where it isn't known; progress is a whole percentage.
   */
  file?: { name: string; ext: string; size: number | null; progress?: number; onOpen?: () => void };
  tools?: readonly ChatTool[];
  status?: string;
  statusWarning?: boolean;
  action?: { label: string; onClick: () => void; busy: boolean };
}

export interface RowContact {
  name: string;
  avatarSrc?: string;
}

export interface FileActions {
  onOpenFile: (seq: number) => void;
  onSave: (seq: number) => void;
  onSaveToSpace: (seq: number) => void;
  /** Only while the vault is ready. */
  onSaveToVault?: (seq: number, fileName: string) => void;
}

export interface SendActions {
  onCheck: (send: OpenSend) => void;
  onOpenTasks: () => void;
  /** Client message ids. */
  checking: ReadonlySet<string>;
}

/** Makes the rows of messages. An item that is the same as before gives the same row, which isn't drawn again. */
export function messageRowsFor(contact: RowContact, actions: FileActions, now: Date) {
  // Keyed by the item object, so a message that changed arrives as a new object and gets a new
  // row. The contact, the actions and the time are fixed in the remembered rows: when one of them
  // changes, the caller needs a new function.
  const made = new WeakMap<TimelineItem, ChatRow>();
  return (items: readonly TimelineItem[], saving: ReadonlySet<number>): ChatRow[] =>
    items.map((item) => {
      // A busy row isn't remembered, or its buttons would stay busy after the save. The idle row
      // is used again once the item leaves the set.
      if (saving.has(item.seq)) return messageRow(item, contact, actions, true, now);
      const row = made.get(item) ?? messageRow(item, contact, actions, false, now);
      made.set(item, row);
      return row;
    });
}

/** The places that a message's file can be saved to. */
export function saveTools(
  seq: number,
  fileName: string,
  { onSave, onSaveToSpace, onSaveToVault }: FileActions,
  busy: boolean,
): ChatTool[] {
  const tools: ChatTool[] = [
    { key: 'save', onClick: () => onSave(seq), busy },
    { key: 'space', onClick: () => onSaveToSpace(seq), busy },
  ];
  // A running save doesn't make this one busy.
  if (onSaveToVault) tools.push({ key: 'vault', onClick: () => onSaveToVault(seq, fileName), busy: false });
  return tools;
}

function messageRow(
  { seq, messageId, fromMe, createdAt, kind, text, file, delivered }: TimelineItem,
  contact: RowContact,
  actions: FileActions,
  busy: boolean,
  now: Date,
): ChatRow {
  const row = {
    id: messageId,
    seq,
    mine: fromMe,
    time: formatMessageTime(createdAt, now),
    ...(fromMe
      ? { status: lookup(delivered ? 'conv.status.delivered' : 'conv.status.sent') }
      : { senderName: contact.name, senderAvatar: contact.avatarSrc }),
  };
  // An empty text still counts as text; only null means that there is nothing to show. A message
  // of another kind without its file takes the same muted row, so file is known to be set after
  // these two checks.
  if (kind === 'text' && text !== null) return { ...row, text };
  if (kind === 'text' || file === null)
    return { ...row, text: lookup('conv.message.undecryptable'), muted: true };
  return {
    ...row,
    text: lookup('conv.message.file', { name: file.name }),
    file: { ...file, onOpen: () => actions.onOpenFile(seq) },
    tools: saveTools(seq, file.name, actions, busy),
  };
}

/**
 * The Record type asks for a text for every state, so a state added to OpenSend doesn't compile
 * until it has one here.
 */
const STATUS_KEYS: Readonly<Record<OpenSend['state'], TextKey>> = {
  sending: 'conv.status.sending',
  sent: 'conv.status.sent',
  unknown: 'conv.status.unknown',
  paused: 'conv.status.task-paused',
  attention: 'conv.status.task-attention',
  'task-unknown': 'conv.status.task-unknown',
};

const PHASE_KEYS = { preparing: 'conv.status.preparing', uploading: 'conv.status.uploading' } as const;

export function pendingRow(send: OpenSend, { onCheck, onOpenTasks, checking }: SendActions): ChatRow {
  const { clientMessageId, text, state, progress } = send;
  const row: ChatRow = {
    id: `pending-${clientMessageId}`,
    mine: true,
    text,
    time: '',
    status: lookup(STATUS_KEYS[state]),
  };
  // A file's send carries the file name as its text: "a.tar.gz" gives "gz", and a name without a
  // dot gives an empty extension. The row gets this only with progress or in the last return.
  const file = { name: text, ext: /\.([^.]*)$/.exec(text)?.[1] ?? '', size: null };
  if (progress) {
    const { phase, done, total } = progress;
    // Rounded down, so 999 of 1000 is 99 and 100 waits for the end. A total of 0 gives 0 instead
    // of NaN.
    const percent = total > 0 ? Math.floor((done / total) * 100) : 0;
    row.file = { ...file, size: phase === 'preparing' ? total : null, progress: percent };
    // In another state, such as paused, the state's own text stays, though the progress is kept.
    if (state === 'sending') row.status = lookup(PHASE_KEYS[phase], { percent });
  }
  if (state === 'sending' || state === 'sent') return row;
  if (state === 'unknown') {
    const busy = checking.has(clientMessageId);
    const action = { label: lookup('conv.status.check'), onClick: () => onCheck(send), busy };
    return { ...row, statusWarning: true, action };
  }
  const action = { label: lookup('conv.status.open-tasks'), onClick: onOpenTasks, busy: false };
  // The order matters: a file with progress that is already on the row replaces the plain one.
  return { file, ...row, statusWarning: state !== 'paused', action };
}
