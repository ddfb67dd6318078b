// @vitest-environment jsdom
import type { TextKey } from '@corvel/i18n';
import { cleanup, screen } from '@testing-library/react';
import { useRef } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import type { ProfileCheckResult, ProfileSaveResult } from '#shared/profile';
import { useConversationsReady } from '../conversation/conversation-gate';
import { SAMPLE_PROFILE } from '../conversation/sample-conversations';
import { fill, press, showMessages, shows } from '../conversation/show-messages';
import type { Answers } from '../runtime/bridge-stand-in';
import { held } from '../runtime/held-answer';
import { checkAvatarFile } from './avatar-image';
import { ProfileScreen } from './profile-screen';

/**
 * Shared by all tests through WhenReady, so its calls are cleared after each one and the counts
 * start from zero.
 */
const onClose = vi.fn();
afterEach(() => {
  cleanup();
  onClose.mockClear();
});

/** The screen asks whether conversations are ready as soon as it is mounted, so it waits until they are. */
function WhenReady() {
  // Latches the first time conversations are ready. Without it, the loss of readiness would
  // unmount the screen from outside, and its own way of closing could not be observed.
  const seen = useRef(false);
  seen.current = useConversationsReady() || seen.current;
  return seen.current && <ProfileScreen mode="edit" onClose={onClose} />;
}

const show = (answers: Answers = {}) => showMessages(<WhenReady />, answers);
const name = () => screen.getByTestId<HTMLInputElement>('profile-field-name');

// The size limit is inclusive: 5 * 1024 * 1024 = 5,242,880 bytes pass and one byte more is
// refused. The GIF is refused for its type although it is one byte long.
it.each([
  ['image/gif', 1, 'type'],
  ['image/jpeg', 5_242_881, 'size'],
  ['image/webp', 5_242_880, null],
])('says of a file of type %s and %i bytes: %s', (type, size, problem) => {
  expect(checkAvatarFile({ type, size })).toBe(problem);
});

// A lone space counts as no name, and 33 characters are one above the limit of 32, so both fields
// show an error, in field order. Focus goes to the first of them.
it('sends nothing while a field is wrong, and puts the keyboard there', async () => {
  const { bridge } = await show();
  await fill('profile-field-name', ' ');
  await fill('profile-field-title', 'a'.repeat(33));
  await press('profile-save');
  expect(screen.getAllByTestId('input-helper').map((line) => line.textContent)).toEqual([
    '请输入显示名称。',
    '最多 32 个字符。',
  ]);
  expect([document.activeElement === name(), bridge.sent('conversation.saveProfile')]).toEqual([true, []]);
});

// The boolean tells whether the name field is locked afterwards, which happens for the unknown
// outcome alone. In the conflict row the editor also reloads the profile quietly, and both the
// typed name and the notice have to survive that.
it.each<[ProfileSaveResult, TextKey, boolean]>([
  [{ state: 'failed', reason: 'conflict' }, 'conv.profile.conflict', false],
  [{ state: 'failed', reason: 'not-saved' }, 'conv.profile.not-saved', false],
  [{ state: 'failed', reason: 'invalid', field: 'company' }, 'conv.profile.err.invalid', false],
  [{ state: 'failed', reason: 'invalid', field: 'avatar' }, 'conv.profile.avatar.unreadable', false],
  [{ state: 'unknown' }, 'conv.profile.unknown', true],
])('keeps what was typed when a save is answered %j', async (result, text, frozen) => {
  await show({ 'conversation.saveProfile': () => result });
  await fill('profile-field-name', '新名字');
  await press('profile-save');
  expect([name().value, shows(text), name().disabled, onClose.mock.calls]).toEqual([
    '新名字',
    true,
    frozen,
    [],
  ]);
});

// The last two columns are whether the fields stay locked and how often the screen closes. Another
// 'unknown' keeps the lock, 'saved' closes, and the other two hand the form back for editing.
it.each<[ProfileCheckResult, boolean, number]>([
  [{ state: 'saved', profile: SAMPLE_PROFILE.profile }, false, 1],
  [{ state: 'unknown' }, true, 0],
  [{ state: 'not-saved' }, false, 0],
  [{ state: 'failed', reason: 'nothing-to-check' }, false, 0],
])('opens on a save that waits for its check, which is answered %j', async (result, frozen, closes) => {
  await show({
    'conversation.myProfile': () => ({ ...SAMPLE_PROFILE, saveUnknown: true }),
    'conversation.checkProfileSave': () => result,
  });
  await press('profile-check');
  expect([name().disabled, onClose.mock.calls.length]).toEqual([frozen, closes]);
});

it('asks before it drops a change, be it only the picture', async () => {
  // The profile needs a saved picture here, since removing one where there is none amounts to no
  // change and the screen would close without asking.
  const profile = { ...SAMPLE_PROFILE.profile, avatar: { rev: 1, data: 'AAAA' } };
  await show({ 'conversation.myProfile': () => ({ ...SAMPLE_PROFILE, profile }) });
  await press('profile-avatar-remove');
  await press('profile-back');
  expect(onClose).not.toHaveBeenCalled();
  await press('profile-leave-discard');
  expect(onClose).toHaveBeenCalledOnce();
});

// The save is held open while the status takes the readiness away, which unmounts the editor and
// closes the screen. The save's answer then arrives too late: it must neither announce success nor
// close a second time.
it('closes with the card, once, also in the middle of a save', async () => {
  const saving = held<ProfileSaveResult>();
  const { send } = await show({ 'conversation.saveProfile': saving.ask });
  await press('profile-save');
  await send('host.conversation.status', { kind: 'card', card: { kind: 'no-card' } });
  await saving.give({ state: 'saved', profile: SAMPLE_PROFILE.profile });
  expect([
    screen.queryByTestId('profile-page'),
    shows('conv.profile.saved'),
    onClose.mock.calls.length,
  ]).toEqual([null, false, 1]);
});
