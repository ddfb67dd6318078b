/*
 * Describes the contact book and the user's own profile as scenes of the messaging module. Two
 * helpers put the opening click in front of a scene's own steps, one for the book and one for the
 * profile, so each entry lists only what comes after. Bridge answers decide how a search, request
 * or save turns out.
 */
import type { RelationState } from '#shared/conversation';
import { SAMPLE_BOOK, SAMPLE_CONVERSATIONS, SAMPLE_PROFILE } from '../../conversation/sample-conversations';
import { bookOf } from '../../overview/sample-answers';
import type { Answers } from '../../runtime/bridge-stand-in';
import type { Scene, Section } from '../section';
import { never, type Step, typed, walk } from '../walk';

const scene = (answers: Answers = {}, ...steps: Step[]): Scene => ({
  module: 'messaging',
  answers: { ...SAMPLE_CONVERSATIONS, ...answers },
  prepare: () => walk(steps),
});
/**
 * The step that opens the book always comes first, so the steps passed in may assume it is open.
 */
const book = (answers: Answers = {}, ...steps: Step[]) => scene(answers, 'conv.contacts.title', ...steps);
const profile = (answers: Answers = {}, ...steps: Step[]) =>
  scene(answers, '[data-testid="conv-self"]', ...steps);

/**
 * Order matters: the dialog has to be open before the number can be typed, and the number is there
 * before the search starts.
 */
const FIND: Step[] = ['conv.add.title', typed('8024466135'), 'conv.add.find'];
/**
 * The candidate is the same person each time; only the existing relation changes, which is what
 * sets 'add-known', 'add-asked' and 'add-asking' apart.
 */
const found = (existing: RelationState): Answers => ({
  'conversation.search': () => ({
    state: 'done',
    candidate: { userId: 'xu', handle: '6602147730', displayName: '许望舒', existing },
  }),
});
/**
 * Picking a preset leaves an unsaved change, which 'profile-unknown' then saves and
 * 'profile-leave' tries to cancel.
 */
const PRESET: Step[] = ['conv.profile.avatar.pick', '[role="menuitem"]'];

/**
 * 'profile-onboarding' uses the plain scene helper without the opening click, so its pending
 * answer alone has to bring up the view.
 */
export const section: Section = {
  title: 'Contacts and profile',
  scenes: {
    contacts: book(),
    incoming: book({}, '[data-testid="tab-incoming"]'),
    outgoing: book({}, '[data-testid="tab-outgoing"]'),
    empty: book({ 'conversation.contacts': () => bookOf() }),
    outdated: book({ 'conversation.contacts': () => bookOf({ ...SAMPLE_BOOK.book, refreshFailed: true }) }),
    'no-card': book({ 'conversation.status': () => ({ kind: 'card', card: { kind: 'no-card' } }) }),
    add: book({}, 'conv.add.title'),
    'add-not-found': book(
      { 'conversation.search': () => ({ state: 'failed', reason: 'not-found' }) },
      ...FIND,
    ),
    'add-found': book({}, ...FIND),
    'add-known': book(found('active'), ...FIND),
    'add-asked': book(found('outgoing'), ...FIND),
    'add-asking': book(found('incoming'), ...FIND),
    'add-unknown': book(
      { 'conversation.sendRequest': () => ({ state: 'unknown' }) },
      ...FIND,
      'conv.add.send',
    ),
    remark: book({}, '[data-testid="contacts-row-remark"]'),
    'remark-too-long': book(
      {},
      '[data-testid="contacts-row-remark"]',
      typed('长'.repeat(33)),
      'conv.remark.save',
    ),
    profile: profile(),
    'profile-onboarding': scene({
      'conversation.myProfile': () => ({ ...SAMPLE_PROFILE, onboarding: 'pending' }),
    }),
    'profile-loading': profile({ 'conversation.myProfile': never }),
    'profile-failed': profile({ 'conversation.myProfile': () => ({ ok: false, reason: 'failed' }) }),
    'profile-presets': profile({}, 'conv.profile.avatar.pick'),
    'profile-unknown': profile(
      { 'conversation.saveProfile': () => ({ state: 'unknown' }) },
      ...PRESET,
      'conv.profile.save',
    ),
    'profile-leave': profile({}, ...PRESET, 'conv.profile.cancel'),
  },
};
