/*
 * Describes the conversation list, the open chat and its dialogs as scenes. Most go through a
 * chain of helpers: the base scene lays out the answers, and the chat helper adds opening one
 * conversation before the scene's own steps. Timelines, unfinished sends and file tasks are built
 * from shared samples, so what a scene shows follows from its answers and not from a live peer.
 */
import type { ConversationStatus, PendingSend } from '#shared/conversation';
import {
  messageOf,
  messagesUpTo,
  pageOf,
  SAMPLE_CONVERSATIONS,
  SAMPLE_MESSAGES,
} from '../../conversation/sample-conversations';
import { requestConversationTarget } from '../../kit';
import { bookOf } from '../../overview/sample-answers';
import type { Answers } from '../../runtime/bridge-stand-in';
import { sampleTask, snapshotOf } from '../../tasks/sample-tasks';
import { ENDLESS_WORDS, sampleVault } from '../sample-vault';
import type { Scene, Section } from '../section';
import { never, type Step, typed, walk } from '../walk';

/**
 * Later spreads win: conversation samples may replace vault ones, and a scene's own answers
 * replace both.
 */
const scene = (answers: Answers = {}, ...steps: Step[]): Scene => ({
  module: 'messaging',
  answers: { ...sampleVault(), ...SAMPLE_CONVERSATIONS, ...answers },
  prepare: () => walk(steps),
});

/**
 * Only the status answer differs here, so a gate scene shows what stands in the way before any
 * conversation is opened.
 */
const gate = (status: ConversationStatus, ...steps: Step[]) =>
  scene({ 'conversation.status': () => status }, ...steps);
/**
 * Gives back a function, so the request is made when the walk reaches this step and not while the
 * module loads.
 */
const open = (conversationId: string) => () =>
  requestConversationTarget({ kind: 'conversation', conversationId });
/**
 * The compose field comes right after the conversation is requested, so the scene's own steps
 * start from an open chat. Scenes without that field in their path, such as 'ended', use the base
 * helper with open instead.
 */
const chat = (answers: Answers = {}, ...steps: Step[]) =>
  scene(answers, open('shen'), '[data-testid="conv-compose-field"]', ...steps);

/**
 * One entry for each of four states. The ids must differ, and the same list answers both the
 * timeline and the pending call, so the two agree.
 */
const OPEN_SENDS: PendingSend[] = [
  { clientMessageId: 'a', text: '这条的结果还不确定', state: 'unknown' },
  { clientMessageId: 'b', text: '现场照片.zip', state: 'paused' },
  { clientMessageId: 'c', text: '图纸.psd', state: 'attention' },
  {
    clientMessageId: 'd',
    text: '演示.mp4',
    state: 'sending',
    progress: { phase: 'uploading', done: 42, total: 100 },
  },
];
/**
 * Messages without a file give an empty array, which flatMap drops; each one with a file becomes a
 * task under its own message id.
 */
const WAITING_SAVES = SAMPLE_MESSAGES.flatMap(({ messageId, file }) =>
  file ? sampleTask(messageId, 'conv-save-file', { name: file.name, status: 'waiting-network' }) : [],
);
/**
 * Built once at load, so paging back through the 5000 messages cuts from the same list each time.
 */
const LONG = messagesUpTo(5000);
const PICK: Step[] = ['conv.file.add', '[data-testid="add-file-local"]'];
const TO_VAULT: Step = '[data-testid="conv-file-vault"]';

/**
 * In 'offline' the first page holds messages 8 and 9, and asking for older ones gives no items
 * while hasMore stays true. 'too-long' types 7 characters 715 times, 5005 in all.
 */
export const section: Section = {
  title: 'Conversations',
  scenes: {
    checking: gate({ kind: 'card', card: { kind: 'checking' } }),
    'no-card': gate({ kind: 'card', card: { kind: 'no-card' } }),
    'pin-required': gate({ kind: 'pin-required' }),
    'pin-dialog': gate({ kind: 'pin-required' }, 'assets.action.verify-pin'),
    'read-failed': gate({ kind: 'read-failed' }),
    empty: scene({
      'conversation.contacts': () => bookOf(),
      'conversation.list': () => ({ ok: true, conversations: [] }),
    }),
    list: scene(),
    start: scene({}, '[data-testid="conv-start"]'),
    chat: chat(),
    'no-messages': scene({ 'conversation.timeline': () => pageOf([]) }, open('gu')),
    ended: scene({}, open('he')),
    'open-sends': chat({
      'conversation.timeline': () => pageOf(SAMPLE_MESSAGES, undefined, OPEN_SENDS),
      'conversation.pending': () => OPEN_SENDS,
    }),
    sending: chat(
      { 'conversation.sendText': never },
      typed('路上有点堵，可能晚十分钟。'),
      '[data-testid="conv-compose-send"]',
    ),
    offline: chat(
      {
        'conversation.peerProfile': () => ({ ok: false, reason: 'failed' }),
        'conversation.timeline': ({ beforeSeq }) => ({
          ...pageOf([]),
          items: beforeSeq ? [] : [messageOf(8, { text: null }), messageOf(9)],
          hasMore: true,
          complete: false,
        }),
      },
      'conv.timeline.older',
    ),
    long: chat({ 'conversation.timeline': ({ beforeSeq }) => pageOf(LONG, beforeSeq) }),
    'endless-words': chat({
      'conversation.timeline': () => pageOf(ENDLESS_WORDS.map((text, at) => messageOf(at + 1, { text }))),
    }),
    'too-long': chat({}, typed('很长的一段话。'.repeat(715))),
    emoji: chat({}, '[data-testid="conv-compose-emoji"]'),
    attachment: chat({}, '[data-testid="conv-message-file"]'),
    'add-file': chat({ 'space.status': () => ({ kind: 'not-open' }) }, 'conv.file.add'),
    'add-file-assets': chat({}, 'conv.file.add', '[data-testid="add-file-assets"]'),
    'add-file-confirm': chat({}, ...PICK),
    'add-file-too-large': chat(
      { 'conversation.pickFileForSend': () => ({ state: 'failed', reason: 'too-large' }) },
      ...PICK,
    ),
    'save-to-vault': chat({}, TO_VAULT),
    'save-to-vault-no-room': chat(
      { 'conversation.saveToVault': () => ({ state: 'failed', reason: 'disk-space' }) },
      TO_VAULT,
      'conv.file.vault.submit',
    ),
    'save-to-vault-waiting': chat(
      { 'conversation.saveToVault': never, 'tasks.snapshot': () => snapshotOf(WAITING_SAVES) },
      TO_VAULT,
      'conv.file.vault.submit',
    ),
    sample: {
      module: 'messaging',
      prepare: () => {
        // The flag must be set before the walk starts. stage calls prepare before it returns
        // anything to draw, so the first render already finds it.
        globalThis.cvlClientDev = { ...cvlClientDev, convPreview: '1' };
        return walk(['[data-testid="conv-list-item"][data-unread="true"]']);
      },
    },
  },
};
