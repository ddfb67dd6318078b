import { useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { useStore } from '../lib/store';
import { useIsOpen } from '../lib/use-is-open';
import { type Outbox, openSends } from './outbox';
import { TimelineFeed } from './timeline-feed';

const POLL_MS = 500;

/** One conversation's messages and open sends, kept up to date. The caller is mounted anew for another conversation. */
export function useTimeline(
  conversationId: string,
  outbox: Outbox,
  loadRevision: number,
  sendingFiles: boolean,
) {
  const [feed] = useState(() => new TimelineFeed(conversationId));
  const timeline = useStore(feed, (state) => state);
  const allTexts = useStore(outbox, ({ texts }) => texts);

  // A send or a check may end when another conversation is open.
  const isOpen = useIsOpen();

  const reload = useCallback(async () => {
    if (!isOpen()) return;
    const answered = outbox.textsOf(conversationId).filter(({ state }) => state !== 'sending');
    if (!(await feed.reload()) || !isOpen()) return;
    const lastSeq = feed.state.items.at(-1)?.seq ?? 0;
    outbox.forget(answered.filter((own) => own.state !== 'sent' || own.seq <= lastSeq));
  }, [feed, outbox, conversationId, isOpen]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new revision is the reason to read again
  useEffect(() => void reload(), [reload, loadRevision]);

  // An answer is read back at once, also for a text that was sent before this conversation was opened again.
  useEffect(() => {
    let known = outbox.state.texts;
    return outbox.subscribe(() => {
      const fresh = outbox.textsOf(conversationId).filter((own) => !known.includes(own));
      known = outbox.state.texts;
      if (fresh.some(({ state }) => state !== 'sending')) void reload();
    });
  }, [outbox, conversationId, reload]);

  const polling = sendingFiles || timeline.pending.some(({ state }) => state === 'sending');
  useEffect(() => {
    if (!polling) return;
    const timer = setInterval(() => void feed.pollPending(), POLL_MS);
    return () => clearInterval(timer);
  }, [feed, polling]);

  const { items, pending } = timeline;
  const sends = useMemo(
    () =>
      openSends(
        items,
        pending,
        allTexts.filter((own) => own.conversationId === conversationId),
      ),
    [items, pending, allTexts, conversationId],
  );
  return { timeline, sends, reload, loadOlder: () => void feed.loadOlder() };
}

function followWindow(listener: () => void): () => void {
  const following = new AbortController();
  const options = { signal: following.signal };
  window.addEventListener('focus', listener, options);
  window.addEventListener('blur', listener, options);
  document.addEventListener('visibilitychange', listener, options);
  return () => following.abort();
}

const isWindowActive = () => document.visibilityState === 'visible' && document.hasFocus();

/** Marks what the user can see as read, each message once for as long as its conversation is open. */
export function useReadMark(conversationId: string, upToSeq: number, shown: boolean): void {
  const active = useSyncExternalStore(followWindow, isWindowActive);
  const marked = useRef(0);
  useEffect(() => {
    if (!active || !shown || upToSeq <= marked.current) return;
    marked.current = upToSeq;
    cvlClient.conversation.markRead({ conversationId, upToSeq }).catch(() => undefined);
  }, [active, shown, conversationId, upToSeq]);
}
