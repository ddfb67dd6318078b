/*
 * Fills the notice store from one made-up moment and draws the status bar with the open drawer
 * over it. The sample contact, conversation and update go through the real builder, so the drawer
 * shows notices as the builder words them, not hand-written ones.
 */
import { RuntimeProvider } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { Contact, ConversationEntry } from '#shared/conversation';
import { publishNotices } from '../../notices/notice-store';
import { buildNotices } from '../../notices/notices';
import { NotificationDrawer } from '../../notices/notification-drawer';
import { createClientRuntime } from '../../runtime/create-client-runtime';
import { StatusBar } from '../../shell/status-bar';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * Counts back from the moment of the call: agoIso(130) is two hours and ten minutes ago. The
 * samples below call it at module load, so they age while the page stays open.
 */
const agoIso = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

const CONTACT: Contact = {
  relationshipId: 'r1',
  userId: 'u1',
  handle: null,
  displayName: '2048163577',
  remark: null,
  state: 'incoming',
  requestId: 'q1',
  requestedAt: agoIso(130),
  conversationId: null,
  establishedAt: null,
  endedAt: null,
  endedByMe: false,
  requestUnknown: false,
};

const ENTRY: ConversationEntry = {
  conversationId: 'c1',
  relationshipId: 'r2',
  counterpartUserId: 'u2',
  lastSeq: 7,
  lastMessageAt: agoIso(4),
  lastText: null,
  lastFromMe: false,
  unread: 2,
  displayName: null,
  remark: '林晓雯',
  relationState: 'active',
};

/** Every kind of notice at once. */
function NoticeSection() {
  // The function is passed, not called, so React runs it as the initialiser and keeps that one
  // runtime.
  const [runtime] = useState(createClientRuntime);
  // Publishing waits until after the first render, and the empty dependency list keeps it from
  // repeating on later ones.
  useEffect(() => {
    // The pending entry names 'c1', the id of ENTRY, so its unknown send can be matched to a
    // conversation in the list.
    const conv = {
      list: [ENTRY],
      book: {
        contacts: [],
        incoming: [CONTACT],
        outgoing: [{ ...CONTACT, requestId: null, requestUnknown: true, remark: '周启明' }],
        ended: [],
        refreshFailed: false,
        remarks: 'ok' as const,
      },
      pending: [{ conversationId: 'c1', unknown: 1, sending: 0 }],
    };
    // The last check lies three days back, 3 times 86,400,000 milliseconds.
    const update = {
      phase: 'available' as const,
      currentVersion: '1.0.0',
      latestVersion: '1.1.0',
      mandatory: false,
      downloadedBytes: 0,
      totalBytes: 0,
      lastCheckedAt: Date.now() - 3 * 86_400_000,
    };
    // Ready but empty, so no notice comes from a job.
    const tasks = { kind: 'ready' as const, version: 1, tasks: [], partial: false };
    publishNotices(buildNotices({ conv, card: 'PIN-REQUIRED', update, tasks }), false);
  }, []);
  return (
    <Show name="every kind but jobs" column>
      <RuntimeProvider runtime={runtime}>
        <StatusBar />
        <div className="gallery-work-area gallery-work-area--drawer">
          <NotificationDrawer />
        </div>
      </RuntimeProvider>
    </Show>
  );
}

export const section: Section = { title: 'Notices', Content: NoticeSection };
