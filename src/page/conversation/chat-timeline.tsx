import { lookup } from '@corvel/i18n';
import { memo, type ReactNode, useLayoutEffect, useRef } from 'react';
import { Button, CircularProgress } from '../kit';
import { isFocusLost } from '../lib/use-arrival';
import { ChatItem } from './chat-item';
import './chat-timeline.css';
import type { Timeline } from './timeline-feed';
import type { ChatRow } from './timeline-rows';

/** Messages to a block. The browser lays out only the blocks near the view, and React looks only into changed ones. */
const BLOCK_ROWS = 25;
/** Of a row that was never laid out. */
const GUESSED_ROW_PX = 76;

export interface ChatTimelineProps {
  /** The other person's. */
  name: string;
  messages: readonly ChatRow[];
  loading?: boolean;
  top?: ReactNode;
}

/** It scrolls from its lower end, so that older messages, a growing field and a smaller window move nothing. */
export function ChatTimeline({ name, messages, loading = false, top }: ChatTimelineProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const lastId = messages.at(-1)?.id;
  const reach = reachOf(messages);
  const hasTop = Boolean(top);
  const shown = useRef({ lastId, reach, hasTop });
  // A new last message is shown. A send that only becomes its message, or goes, leaves the reader where they are.
  useLayoutEffect(() => {
    const isNew = lastId !== shown.current.lastId && reach > shown.current.reach;
    if (isNew && scroller.current) scroller.current.scrollTop = 0;
    // The button for older messages has gone with the last of them.
    if (shown.current.hasTop && !hasTop && isFocusLost()) scroller.current?.focus({ preventScroll: true });
    shown.current = { lastId, reach, hasTop };
  }, [lastId, reach, hasTop]);

  const blocks = blocksOf(messages);
  return (
    <div
      ref={scroller}
      className="cvl-chat-timeline"
      role="log"
      aria-label={name}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it
      tabIndex={0}
      data-testid="conv-timeline"
    >
      <div className="cvl-chat-timeline__content">
        {top}
        {blocks.map(({ key, rows }, index) => (
          <Block key={key} rows={rows} recent={index >= blocks.length - 3} />
        ))}
        {messages.length === 0 && (
          <p className="cvl-chat-timeline__empty">
            {loading ? (
              <CircularProgress className="cvl-after-a-moment" label={lookup('conv.contacts.loading')} />
            ) : (
              lookup('conv.timeline.empty')
            )}
          </p>
        )}
      </div>
    </div>
  );
}

/** The number that the last row has, or will have once the open sends have arrived. */
function reachOf(messages: readonly ChatRow[]): number {
  const at = messages.findLastIndex(({ seq }) => seq !== undefined);
  return (messages[at]?.seq ?? 0) + messages.length - 1 - at;
}

/** By `seq`, so that a message stays in its block whatever comes before or after. */
function blocksOf(messages: readonly ChatRow[]) {
  const blocks: { key: number; rows: ChatRow[] }[] = [];
  for (const row of messages) {
    const key = row.seq === undefined ? -1 : Math.floor((row.seq - 1) / BLOCK_ROWS);
    const last = blocks.at(-1);
    if (last?.key === key) last.rows.push(row);
    else blocks.push({ key, rows: [row] });
  }
  return blocks;
}

const Block = memo(
  ({ rows, recent }: { rows: readonly ChatRow[]; recent: boolean }) => (
    <div
      className="cvl-chat-timeline__block"
      data-recent={recent}
      style={{ containIntrinsicHeight: `auto ${rows.length * GUESSED_ROW_PX}px` }}
    >
      {rows.map((row) => (
        <ChatItem key={row.id} row={row} />
      ))}
    </div>
  ),
  (a, b) =>
    a.recent === b.recent && a.rows.length === b.rows.length && a.rows.every((row, at) => row === b.rows[at]),
);

export function LoadOlder({ state, onLoad }: { state: Timeline['older']; onLoad: () => void }) {
  return (
    <div className="cvl-chat-timeline__older">
      {state === 'loading' && <p>{lookup('conv.timeline.loading')}</p>}
      {state === 'failed' && <p role="alert">{lookup('conv.timeline.older-failed')}</p>}
      <Button size="sm" loading={state === 'loading'} onClick={onLoad} data-testid="conv-timeline-older">
        {lookup('conv.timeline.older')}
      </Button>
    </div>
  );
}
