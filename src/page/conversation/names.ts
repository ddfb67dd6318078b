/** What the other person is called: by the user's remark, else by their own name, else by their account. */

import type { Contact } from '#shared/conversation';
import { formatHandle } from '../lib/format-handle';

type Person = Pick<Contact, 'displayName' | 'handle'>;
type Named = Person & Pick<Contact, 'remark'>;

export function conversationDisplayName(
  remark: string | null,
  displayName: string | null,
  handle: string | null = null,
): string {
  return remark || formatHandle(displayName || handle || '');
}

/** Until somebody has saved a profile, their name is their account. */
export function contactOwnName({ displayName, handle }: Person): string | null {
  return displayName && displayName !== handle ? displayName : null;
}

export function contactDisplayName(contact: Named): string {
  return contact.remark || contactOwnName(contact) || formatHandle(contact.handle ?? '');
}

/** Whatever else the person is known by. */
export function contactSecondaryLine(contact: Named): string {
  const names = [contact.remark, contactOwnName(contact), formatHandle(contact.handle ?? '')];
  return names.filter(Boolean).slice(1).join(' · ');
}

export function filterContacts<Entry extends Named>(
  contacts: readonly Entry[],
  query: string,
): readonly Entry[] {
  const wanted = query.trim().toLowerCase();
  if (wanted === '') return contacts;
  const compact = wanted.replace(/[\s-]/g, '');
  const has = (text: string | null, part: string) => part !== '' && text?.toLowerCase().includes(part);
  return contacts.filter(
    ({ remark, displayName, handle }) =>
      has(remark, wanted) || has(displayName, wanted) || has(handle, compact),
  );
}
