/*
 * Gathers what the pane beside a conversation needs from the contact, the profile and the loaded
 * timeline, and hands it to the pane component. Files are picked out of the timeline items, and
 * both the attachment list and the open detail come from that one selection. Which file is open
 * and which are being saved is decided by the parent; the callbacks report back to it.
 */
import { lookup } from '@corvel/i18n';
import { useCallback, useMemo, useState } from 'react';
import type { Contact, TimelineItem } from '#shared/conversation';
import type { PeerProfileRead } from '#shared/profile';
import { EditIcon, IconButton } from '../kit';
import { ChatAttachmentDetail, ChatInfoPane } from './chat-info-pane';
import { buildContactInfoSections, infoPaneContact, isFileMessage, listAttachments } from './contact-info';
import type { Timeline } from './timeline-feed';
import { type FileActions, type RowContact, saveTools } from './timeline-rows';
import { formatMessageTime } from './times';

export interface ConversationInfoProps {
  person: RowContact;
  contact: Contact | null;
  profile: PeerProfileRead | null;
  timeline: Timeline;
  today: Date;
  /** The `seq` of the file whose detail is shown. */
  openSeq: number | null;
  saving: ReadonlySet<number>;
  files: FileActions;
  onCloseFile: () => void;
  onEditRemark: () => void;
}

/** The pane beside a conversation: who the other person is and which files were sent, or one of those files. */
export function ConversationInfo(props: ConversationInfoProps) {
  const { person, contact, profile, timeline, today, openSeq, saving, files, onCloseFile, onEditRemark } =
    props;
  const { onOpenFile } = files;
  const messages = useFileMessages(timeline.items);
  const attachments = useMemo(() => listAttachments(messages, today), [messages, today]);
  // The ids were made from `seq` by `listAttachments`, so `Number` restores it exactly.
  const openAttachment = useCallback((id: string) => onOpenFile(Number(id)), [onOpenFile]);
  // A null `openSeq` matches nothing, and neither does a file outside the loaded items; the pane
  // then gets no detail.
  const open = messages.find(({ seq }) => seq === openSeq);

  const editRemark = (
    <IconButton
      label={lookup('conv.contacts.edit-remark')}
      onClick={onEditRemark}
      data-testid="conv-info-remark"
    >
      <EditIcon width={18} height={18} />
    </IconButton>
  );
  return (
    <ChatInfoPane
      contact={infoPaneContact(person.name, contact, profile, person.avatarSrc)}
      sections={buildContactInfoSections(contact, profile, editRemark)}
      attachments={attachments}
      attachmentsComplete={timeline.phase === 'ready' && timeline.complete && !timeline.hasMore}
      attachmentsNote={timeline.hasMore ? lookup('conv.info.attachments.partial') : undefined}
      onOpenAttachment={openAttachment}
      detail={
        open && (
          <ChatAttachmentDetail
            {...open.file}
            senderName={open.fromMe ? lookup('conv.info.att.me') : person.name}
            time={formatMessageTime(open.createdAt, today)}
            tools={saveTools(open.seq, open.file.name, files, saving.has(open.seq))}
            onBack={onCloseFile}
          />
        )
      }
    />
  );
}

/** The same list for as long as only texts come. */
function useFileMessages(items: readonly TimelineItem[]) {
  // `filter` makes a new array whenever the items change, even if only a text was added. Returning
  // the kept array instead spares the memo in ConversationInfo from building the attachments
  // again.
  const found = useMemo(() => items.filter(isFileMessage), [items]);
  const [kept, setKept] = useState(found);
  // Items are compared by identity, so a file whose object was replaced counts as a change even at
  // the same length.
  if (kept.length === found.length && kept.every((item, at) => item === found[at])) return kept;
  // Setting state during rendering makes React render again at once. That ends after one round,
  // because `kept` is then the very array that `found` still is.
  setKept(found);
  return found;
}
