/*
 * Turns a contact and the outcome of reading their profile into what an information pane shows: a
 * heading, labelled rows and a list of attachments. The functions only compute values and keep no
 * state, so a caller simply calls them again when its data changes. A null contact gives no
 * sections, and a null profile read means that the answer is still awaited. The contact's state
 * decides whether profile rows are shown at all; the account, state and remark rows are then added
 * after them.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ReactNode } from 'react';
import type { Contact, TimelineFile, TimelineItem } from '#shared/conversation';
import type { PeerProfileRead, PeerProfileView } from '#shared/profile';
import { ContactsIcon, PersonIcon, ShieldIcon } from '../kit';
import { formatHandle } from '../lib/format-handle';
import { contactOwnName } from './names';
import { formatIsoDate, formatMessageTime } from './times';

const ROW_ICONS = {
  card: <ContactsIcon />,
  name: <PersonIcon />,
  company: <ContactsIcon />,
  department: <ContactsIcon />,
  title: <PersonIcon />,
  account: <PersonIcon />,
  state: <ShieldIcon />,
  remark: <PersonIcon />,
};

export interface InfoRow {
  key: keyof typeof ROW_ICONS;
  icon: ReactNode;
  text: string;
  hint?: string;
  trailing?: ReactNode;
  muted: boolean;
}

export interface InfoSection {
  key: string;
  title: string;
  rows: readonly InfoRow[];
}

export interface PaneContact {
  name: string;
  avatarSrc?: string;
  secondary?: string;
}

export interface AttachmentEntry {
  id: string;
  name: string;
  extension: string;
  time: string;
}

export const infoRow = (key: InfoRow['key'], text: string): InfoRow => ({
  key,
  icon: ROW_ICONS[key],
  text,
  muted: false,
});
const mutedRow = (key: InfoRow['key'], text: TextKey): InfoRow => ({
  ...infoRow(key, lookup(text)),
  muted: true,
});

export const contactSection = (rows: readonly InfoRow[]): InfoSection => ({
  key: 'contact',
  title: lookup('conv.info.contact'),
  rows,
});

/** Under a remark stands what the person calls themselves. */
export function infoPaneContact(
  name: string,
  contact: Contact | null,
  read: PeerProfileRead | null,
  avatarSrc?: string,
): PaneContact {
  if (!contact?.remark) return { name, avatarSrc };
  // `||` also passes over an empty profile name, so the contact's own display name is used both
  // while the profile is loading and when it is blank.
  const displayName = (read?.ok && read.profile.displayName) || contact.displayName;
  const ownName = contactOwnName({ displayName, handle: contact.handle });
  // The second line is left out when there is no own name or when it would repeat the heading.
  return { name, avatarSrc, ...(ownName && ownName !== name && { secondary: ownName }) };
}

/** `read` is null while it is being read; `trailing` stands beside the remark. */
export function buildContactInfoSections(
  contact: Contact | null,
  read: PeerProfileRead | null,
  trailing?: ReactNode,
): InfoSection[] {
  if (contact === null) return [];
  const { state, handle, establishedAt, remark } = contact;
  // `cardRows` returns a new array on each call, so the pushes below change nothing that others
  // hold.
  const rows = state === 'active' ? cardRows(read, handle) : [];
  if (handle) rows.push(infoRow('account', lookup('conv.info.account', { account: formatHandle(handle) })));
  rows.push(
    state === 'active'
      ? infoRow('state', lookup('conv.info.since', { date: formatIsoDate(establishedAt) }))
      : mutedRow('state', 'conv.info.ended'),
    {
      ...(remark
        ? infoRow('remark', lookup('conv.info.remark', { remark }))
        : mutedRow('remark', 'conv.info.remark.none')),
      hint: lookup('conv.info.private'),
      trailing,
    },
  );
  return [contactSection(rows)];
}

function cardRows(read: PeerProfileRead | null, handle: string | null): InfoRow[] {
  if (read === null) return [mutedRow('card', 'conv.info.card.loading')];
  // Only the reason 'failed' earns a row; after another reason the section goes on without profile
  // rows.
  if (!read.ok) return read.reason === 'failed' ? [mutedRow('card', 'conv.info.card.failed')] : [];
  return profileRows(read.profile, handle);
}

function profileRows(
  { displayName, company, department, title }: PeerProfileView,
  handle: string | null,
): InfoRow[] {
  // Gives a list of one row or none, so that missing values vanish when the lists are spread
  // together.
  const pair = (key: InfoRow['key'], label: TextKey, value: string | null) =>
    value ? [infoRow(key, lookup('conv.info.pair', { label: lookup(label), value }))] : [];
  const work = [
    ...pair('company', 'conv.profile.field.company', company),
    ...pair('department', 'conv.profile.field.department', department),
    ...pair('title', 'conv.profile.field.title', title),
  ];
  // Only the work fields decide whether the card counts as empty: a profile with just a name gives
  // the name row followed by the muted "empty" row.
  return [
    ...pair('name', 'conv.profile.field.name', contactOwnName({ displayName, handle })),
    ...(work.length > 0 ? work : [mutedRow('card', 'conv.info.card.empty')]),
  ];
}

export type FileMessage = TimelineItem & { file: TimelineFile };

export const isFileMessage = (item: TimelineItem): item is FileMessage =>
  item.kind === 'file' && item.file !== null;

/** The newest first. */
export function listAttachments(files: readonly FileMessage[], now: Date): AttachmentEntry[] {
  // `toReversed` copies, so the caller's list keeps its order, which must be oldest first. The id
  // is `seq` as a string, and ConversationInfo turns it back into a number.
  return files.toReversed().map(({ seq, file, createdAt }) => ({
    id: String(seq),
    name: file.name,
    extension: file.ext,
    time: formatMessageTime(createdAt, now),
  }));
}
