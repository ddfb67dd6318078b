/*
 * Runs the conversation screen on fixed demo data, with the selection, drafts and sent messages
 * held in component state. Choosing a row sets `selectedId`, and `columns` then joins the fixed
 * thread with the rows sent locally. Sending only appends to that state, so it is lost on unmount
 * and leaves the summary and time in the list as they were.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import { PRESET_AVATARS, pickPresetAvatar } from '../kit';
import { useSearchText } from '../lib/use-search-text';
import { ChatBox, ChatColumns, ConversationHeader } from './chat-box';
import { ChatInfoPane } from './chat-info-pane';
import { ChatTimeline } from './chat-timeline';
import { ComposeBox } from './compose-box';
import { type AttachmentEntry, contactSection, infoRow } from './contact-info';
import { ConversationList } from './conversation-list';
import { ContactSearchField, SelfBadge } from './person';
import type { ChatRow } from './timeline-rows';

type Line = readonly [mine: boolean, text: string, time: string];

/**
 * Threads and attachments are keyed by conversation id. Ids such as 'c-4' have no entry in either,
 * which is why the reads in `columns` fall back to an empty list.
 */
const CONVERSATION_DEMO_DATA = {
  conversations: [
    { id: 'c-1', name: '沈知远', summary: '好的，下午三点见。', time: '10:42', unread: true },
    { id: 'c-2', name: '林晚晴', summary: '合同第四条我改好了', time: '09:15', unread: true },
    { id: 'c-3', name: '周予安', summary: '收到，谢谢', time: '昨天', unread: false },
    { id: 'c-4', name: '顾清和', summary: '下周再约时间', time: '昨天', unread: false },
    { id: 'c-5', name: '许望舒', summary: '样品已经寄出', time: '3月12日', unread: false },
    { id: 'c-6', name: '陆行舟', summary: '辛苦了', time: '3月8日', unread: false },
    { id: 'c-7', name: '苏见微', summary: '新年好！', time: '2月17日', unread: false },
  ].map((row) => ({ ...row, avatarSrc: pickPresetAvatar(row.id) })),
  threads: {
    'c-1': [
      [false, '方案看过了，有两处想当面聊。', '10:30'],
      [true, '今天下午有空吗？', '10:36'],
      [false, '好的，下午三点见。', '10:42'],
    ],
    'c-2': [
      [true, '付款期限还需要再确认一下。', '09:02'],
      [false, '合同第四条我改好了', '09:15'],
    ],
    'c-3': [
      [true, '会议纪要已经整理好。', '昨天 17:20'],
      [false, '收到，谢谢', '昨天 17:26'],
    ],
  } as Record<string, readonly Line[]>,
  attachments: {
    'c-1': [
      { id: 'a-1', name: '项目方案.pdf', extension: 'pdf', time: '10:12' },
      { id: 'a-2', name: '预算明细.xlsx', extension: 'xlsx', time: '昨天 16:05' },
    ],
    'c-2': [{ id: 'a-3', name: '采购合同.docx', extension: 'docx', time: '09:14' }],
  } as Record<string, readonly AttachmentEntry[]>,
};

const nothing = () => undefined;

/** For developers: the workspace over invented people. Nothing leaves the page. */
export function SampleChat() {
  const { conversations, threads, attachments } = CONVERSATION_DEMO_DATA;
  const search = useSearchText();
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [drafts, setDrafts] = useState<Record<string, string>>({});
  const [sent, setSent] = useState<Record<string, readonly ChatRow[]>>({});
  // Looked up in the full list, not the filtered one, so an open conversation stays open when the
  // search hides its row.
  const selected = conversations.find(({ id }) => id === selectedId);

  function columns({ id, name, avatarSrc }: NonNullable<typeof selected>) {
    const local = sent[id] ?? [];
    // The position makes the row id, as in 'c-1-m0'. That is stable because the fixed threads are
    // never reordered.
    const thread = (threads[id] ?? []).map(
      ([mine, text, time], at): ChatRow => ({
        id: `${id}-m${at}`,
        mine,
        text,
        time,
        senderName: name,
        senderAvatar: avatarSrc,
      }),
    );
    // Drafts are kept by conversation, so a half-written text is still there after switching away
    // and back.
    const write = (text: string) => setDrafts({ ...drafts, [id]: text });
    // Rows are only ever added, so the number sent so far gives a fresh id: 'c-1-local-0', then
    // 'c-1-local-1'. The '-local-' part keeps them apart from the ids of the fixed thread.
    function send(text: string) {
      write('');
      setSent({
        ...sent,
        [id]: [...local, { id: `${id}-local-${local.length}`, mine: true, text, time: '刚刚' }],
      });
    }
    // `slice(2)` drops the 'c-' of the id, so 'c-3' is shown with the account 'user03'.
    const about = contactSection([
      infoRow('account', lookup('conv.info.account', { account: `user0${id.slice(2)}` })),
      infoRow('state', lookup('conv.info.since', { date: '2026-01-08' })),
    ]);
    // The key makes React mount new columns for another conversation, so state inside them does
    // not carry over from the last one.
    return (
      <ChatColumns
        key={id}
        mainHeader={<ConversationHeader name={name} avatarSrc={avatarSrc} onMore={nothing} />}
        content={<ChatTimeline name={name} messages={[...thread, ...local]} />}
        compose={<ComposeBox value={drafts[id] ?? ''} onChange={write} onSend={send} />}
        info={
          <ChatInfoPane
            contact={{ name, avatarSrc }}
            sections={[about]}
            attachments={attachments[id] ?? []}
            attachmentsComplete
          />
        }
      />
    );
  }

  // An empty query is contained in any name, so the whole list shows until something other than
  // spaces is typed.
  return (
    <ChatBox
      headerBadge={<SelfBadge src={PRESET_AVATARS[0]} />}
      onStartConversation={nothing}
      search={<ContactSearchField {...search.field} />}
      list={
        <ConversationList
          items={conversations.filter(({ name }) => name.includes(search.query.trim()))}
          selectedId={selectedId}
          onSelect={setSelectedId}
        />
      }
    >
      {selected && columns(selected)}
    </ChatBox>
  );
}
