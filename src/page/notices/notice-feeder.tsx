/*
 * Gathers card, update, task and conversation state, builds the notices from it and publishes them
 * to the notice store, where `useNotices` reads them. Conversations are read asynchronously
 * through `cvlClient`; a new status revision or a refresh request starts another reading, whose
 * result rebuilds and republishes the list. Pictures follow separately, for the relationships
 * named in the notices.
 */
import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { usePeerAvatars } from '../conversation/use-peer-avatars';
import { useCardIndicator } from '../shell/card-indicator';
import { onNoticeRefreshRequest, publishNotices, setNoticeAvatars } from './notice-store';
import { buildNotices, type ConversationData, sameTaskNotices } from './notices';

/** Keeps the notices up to date while the product is shown. Draws nothing. */
export function NoticeFeeder() {
  const { atoms } = useRuntime();
  const status = useAtomValue(atoms.get('conversation.status'));
  const { state: card } = useCardIndicator();
  const update = useAtomValue(atoms.get('update.state'));
  // Snapshots that give the same task notice count as equal here.
  const tasks = useAtomSelector(atoms.get('tasks.state'), (snapshot) => snapshot, sameTaskNotices);
  const isReady = status.kind === 'ready';
  // Holds the revision, so going from `ready:3` to `ready:4` reads again although `isReady` stays
  // true.
  const loadKey = status.kind === 'ready' ? `ready:${status.revision}` : status.kind;
  const data = useConversationData(isReady, loadKey);

  // `data` is cleared only in an effect, after a render that may still hold the old reading, hence
  // the check of `isReady`.
  const notices = useMemo(
    () => buildNotices({ conv: isReady ? data : null, card, update, tasks }),
    [isReady, data, card, update, tasks],
  );
  // Until the first reading arrives, this keeps `publishNotices` from dropping seen marks of
  // notices not yet listed.
  const isReading = isReady && data === null;
  useEffect(() => publishNotices(notices, !isReady, isReading), [notices, isReady, isReading]);

  const relationshipIds = useMemo(
    () => (isReady ? notices.flatMap(({ relationshipId }) => relationshipId ?? []) : []),
    [notices, isReady],
  );
  const avatars = usePeerAvatars(relationshipIds, loadKey);
  useEffect(() => setNoticeAvatars(avatars), [avatars]);
  return null;
}

/** What conversations have to tell, read again with each new `loadKey`. A failed reading keeps the last one. */
function useConversationData(isReady: boolean, loadKey: string): ConversationData | null {
  const [data, setData] = useState<ConversationData | null>(null);
  const [refreshes, setRefreshes] = useState(0);
  const latestLoad = useRef(0);

  useEffect(() => onNoticeRefreshRequest(() => setRefreshes((count) => count + 1)), []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key or a refresh is the reason to read again
  useEffect(() => {
    // Raised before the check of `isReady`, so leaving the ready state also outdates a running
    // reading. If reading 1 ends after reading 2 has begun, 1 no longer matches and its result is
    // dropped.
    const load = ++latestLoad.current;
    if (!isReady) {
      setData(null);
      return;
    }
    void readConversations().then((read) => {
      if (read !== null && load === latestLoad.current) setData(read);
    });
  }, [isReady, loadKey, refreshes]);
  return data;
}

async function readConversations(): Promise<ConversationData | null> {
  // Each call catches its own failure, so the promise doesn't reject on one. Without the summary
  // the rest still counts; without the list or the contacts there is no result.
  const [list, contacts, pending] = await Promise.all([
    cvlClient.conversation.list().catch(() => null),
    cvlClient.conversation.contacts().catch(() => null),
    cvlClient.conversation.pendingSummary().catch(() => []),
  ]);
  if (!list?.ok || !contacts?.ok) return null;
  return { list: list.conversations, book: contacts.book, pending };
}
