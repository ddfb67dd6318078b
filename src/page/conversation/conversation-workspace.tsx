/*
 * Reads the conversation list and the contact book, joins them into an index, and draws the list,
 * the search and the selected conversation from it. A settled revision of the conversation status
 * drives the reads, and a saved remark prompts another read of list and contacts. The selection
 * belongs to the parent and is handed back as null once complete data no longer holds it. File
 * transfers, the info pane's state and the remark count live at this level, so they survive a
 * switch from one conversation to the next.
 */
import { lookup } from '@corvel/i18n';
import { useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useTell } from '../kit';
import { avatarDataUrl } from '../lib/avatar-data-url';
import { useAnswer } from '../lib/use-answer';
import { useSearchText } from '../lib/use-search-text';
import { ChatBox } from './chat-box';
import { buildConversationIndex, buildConversationRows } from './conversation-index';
import { ConversationList } from './conversation-list';
import { FileTransfers } from './file-transfers';
import { OpenConversation } from './open-conversation';
import { ContactSearchField, SelfBadge } from './person';
import { StartConversationPopover } from './start-conversation-popover';
import { usePeerAvatars } from './use-peer-avatars';

/**
 * Each status change starts this wait again: changes at 0, 200 and 400 ms give a single update at
 * about 700 ms.
 */
const SETTLE_MS = 300;
/** In a window narrower than this, which only an enlarged page has, the pane would cover the messages. */
const ROOM_FOR_PANE_PX = 1100;

export interface ConversationWorkspaceProps {
  selectedId: string | null;
  /** The same function from one drawing to the next. */
  onSelect: (id: string | null) => void;
  /** The profile editor covers it. */
  suspended: boolean;
  onEditProfile: () => void;
  onOpenContacts: () => void;
  onOnboarding: () => void;
}

/** The conversations, for as long as they are ready: whatever it has read goes with it. */
export function ConversationWorkspace(props: ConversationWorkspaceProps) {
  const { selectedId, onSelect, suspended, onEditProfile, onOpenContacts, onOnboarding } = props;
  const loadRevision = useLoadRevision();
  const tell = useTell();
  const search = useSearchText();
  // Made once per mount by the lazy initialiser and shared by the conversations opened here, so a
  // send or save goes on reporting after the user has moved to another one.
  const [transfers] = useState(() => new FileTransfers(tell));
  // The width is looked at only on mount: 1100 pixels start with the pane open, 1099 with it
  // closed. After that only the toggle changes it.
  const [infoOpen, setInfoOpen] = useState(() => window.innerWidth >= ROOM_FOR_PANE_PX);
  const [startAnchor, setStartAnchor] = useState<HTMLElement | null>(null);
  const [remarks, setRemarks] = useState(0);

  // Either number makes a new occasion. After a remark is saved, "7:0" becomes "7:1", even though
  // the revision hasn't moved.
  const { conversations, book } = useListAndContacts(`${loadRevision}:${remarks}`);
  const index = useMemo(() => buildConversationIndex(conversations ?? [], book), [conversations, book]);
  const loaded = conversations !== null && book !== null;
  const entry = selectedId === null ? undefined : index.get(selectedId);
  // Needs both reads. A list that is still loading or has failed is null, and must not cost the
  // user the selection.
  const gone = loaded && selectedId !== null && !entry;
  useEffect(() => {
    if (gone) onSelect(null);
  }, [gone, onSelect]);

  const ownAvatar = useOwnAvatar(loadRevision, onOnboarding);
  // Also empty while the book is unread, which is why the offer to open the contacts further down
  // tests the book as well as the length.
  const active =
    book?.contacts.filter(({ state, conversationId }) => state === 'active' && conversationId) ?? [];
  const avatars = usePeerAvatars(
    active.map(({ relationshipId }) => relationshipId),
    loadRevision,
  );
  // Avatars come keyed by relationship, whereas list rows carry conversation ids. This map
  // translates between the two.
  const avatarOf = new Map(
    active.map((contact) => [contact.conversationId, avatars.get(contact.relationshipId)]),
  );
  const rows = buildConversationRows(index, selectedId, search.query, new Date());
  // Ended relationships are searched too, after the current ones, so a conversation that outlived
  // its relationship still finds its contact.
  const contact =
    book && [...book.contacts, ...book.ended].find(({ conversationId }) => conversationId === selectedId);

  return (
    <>
      <StartConversationPopover
        anchorEl={startAnchor}
        onClose={() => setStartAnchor(null)}
        contacts={book?.contacts ?? null}
        avatars={avatars}
        onPick={(conversationId) => {
          // Otherwise the list would stay filtered by a search that has nothing to do with the
          // conversation just picked.
          search.clear();
          onSelect(conversationId);
        }}
      />
      <ChatBox
        headerBadge={<SelfBadge src={ownAvatar} onClick={onEditProfile} />}
        onStartConversation={(anchor) => setStartAnchor(startAnchor ? null : anchor)}
        startOpen={startAnchor !== null}
        onOpenContacts={book && active.length === 0 ? onOpenContacts : undefined}
        search={<ContactSearchField {...search.field} data-testid="conv-search" />}
        list={
          rows.length === 0 && loaded ? (
            <p className="cvl-chat-box__note" data-testid="conv-list-empty">
              {lookup(search.query.trim() ? 'conv.contacts.empty.search' : 'conv.list.empty')}
            </p>
          ) : (
            <ConversationList
              items={rows.map((row) => ({ ...row, avatarSrc: avatarOf.get(row.id) }))}
              selectedId={selectedId}
              onSelect={onSelect}
            />
          )
        }
      >
        {entry && (
          <OpenConversation
            key={entry.conversationId}
            {...{ entry, loadRevision, transfers, suspended, infoOpen }}
            contact={contact ?? null}
            onToggleInfo={() => setInfoOpen(!infoOpen)}
            onRemarkDone={() => setRemarks(remarks + 1)}
          />
        )}
      </ChatBox>
    </>
  );
}

/** Follows the data's revision once that has come to rest, so that a burst of changes is one reload. */
function useLoadRevision(): number {
  const status = useRuntime().atoms.get('conversation.status');
  // Gives -1 whenever conversations aren't ready. It serves both as the lazy initialiser and as
  // the updater in `catchUp`, where React calls it and the previous value it passes is ignored.
  const live = () => {
    const now = status.get();
    return now.kind === 'ready' ? now.revision : -1;
  };
  const [revision, setRevision] = useState(live);
  const catchUp = useEffectEvent(() => setRevision(live));
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>;
    const end = status.subscribe(() => {
      clearTimeout(timer);
      timer = setTimeout(catchUp, SETTLE_MS);
    });
    // Catches a change that fell between the first drawing and the subscription, which no listener
    // would have reported.
    catchUp();
    return () => {
      end();
      clearTimeout(timer);
    };
  }, [status]);
  return revision;
}

const NOT_READ = { conversations: null, book: null };

function useListAndContacts(occasion: string) {
  const read = useAnswer(occasion, async () => {
    const { conversation } = cvlClient;
    // Both are asked at the same time, and each catches its own failure, so a failed contact read
    // doesn't throw away a list that arrived. Null stands for unread or failed, an empty list for
    // truly none.
    const [list, contacts] = await Promise.all([
      conversation.list().catch(() => null),
      conversation.contacts().catch(() => null),
    ]);
    return { conversations: list?.ok ? list.conversations : null, book: contacts?.ok ? contacts.book : null };
  });
  return read === null || read === 'failed' ? NOT_READ : read;
}

/** Says so when the profile turns out never to have been filled in. */
function useOwnAvatar(loadRevision: number, onOnboarding: () => void): string | undefined {
  const answer = useAnswer(loadRevision, () => cvlClient.conversation.myProfile());
  const read = answer !== 'failed' && answer?.ok ? answer : null;
  // A plain boolean, so the effect runs when it turns true and not for every new answer that still
  // says pending. A failed read counts as not due.
  const due = read?.onboarding === 'pending';
  const announce = useEffectEvent(onOnboarding);
  useEffect(() => {
    if (due) announce();
  }, [due]);
  const data = read?.profile.avatar?.data;
  return data ? avatarDataUrl(data) : undefined;
}
