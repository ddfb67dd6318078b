/*
 * Builds the gallery's states of the settings pages out of canned answers, so that no main process
 * has to be brought into each state. `item` makes a scene by asking for one settings item before
 * the first drawing, and the small helpers above the section supply the card and update states
 * laid over its answers. Steps that lie deeper are drawn from plain props in `Steps`, with
 * handlers that do nothing or only change a local phase. The section at the end joins both:
 * `Steps` as its content, the scenes by name.
 */
import { useState } from 'react';
import type { SpaceStatus } from '#shared/space';
import { INITIAL_UPDATE_STATE, type UpdateState } from '#shared/update';
import { accountAnswers } from '../../auth/account-answers';
import { requestSettingsItem } from '../../kit';
import type { Answers } from '../../runtime/bridge-stand-in';
import { LossRecoverSection, LossReportSection } from '../../settings/card/loss-flows';
import { type UnbindCardPhase, UnbindCardSection } from '../../settings/card/unbind-card-section';
import { SettingsCard } from '../../settings/parts/layout';
import { SETTINGS_ANSWERS } from '../../settings/sample-settings';
import type { SettingsItemId } from '../../settings/settings-items';
import type { Scene, Section } from '../section';
import { Show } from '../show';
import { never, nothing, walk } from '../walk';

/**
 * Answers merge from left to right, so a scene's own win over SETTINGS_ANSWERS, and those win over
 * the account's. `item('profile', NO_CARD)` thus sets `space.status` and leaves the other answers
 * as they are.
 */
const item = (id: SettingsItemId, answers: Answers = {}): Scene => ({
  module: 'settings',
  prepare: () => requestSettingsItem(id),
  answers: { ...accountAnswers({ reply: 'ok', delayMs: 600 }), ...SETTINGS_ANSWERS, ...answers },
});

/**
 * One status under one key, so it can be passed as a scene's answers or spread beside others, as
 * `pin-drive-open` does with OPEN and `settings.changePin`.
 */
const card = (status: SpaceStatus): Answers => ({ 'space.status': () => status });
const NO_CARD = card({ kind: 'no-card' });
const PIN_REQUIRED = card({ kind: 'pin-required' });
const OPEN = card({ kind: 'open', drive: 'M:', capacity: null });

/**
 * Only the fields that differ need naming. `{ phase: 'downloading', downloadedBytes: 42,
 * totalBytes: 100 }` leaves the rest of the state at its initial values.
 */
const update = (state: Partial<UpdateState>) =>
  item('update', { 'update.getState': () => ({ ...INITIAL_UPDATE_STATE, ...state }) });

/**
 * Spread first into both loss sections, so a prop written after it wins: the recovery form
 * replaces the undefined `error` with its own text key.
 */
const STEP = { busy: false, error: undefined, onStart: nothing, onCancel: nothing };
/**
 * The cooldown is a constant, and nothing in this module counts it down.
 */
const SMS = { sending: false, cooldown: 42, onGetCode: nothing };

/** The steps that lie some presses into a scene, and those that no screen leads to yet. */
function Steps() {
  return (
    <div style={{ maxWidth: 720 }}>
      <Show name="reporting a loss, and revoking it" column>
        <SettingsCard>
          <LossReportSection {...STEP} phase="confirm" onConfirm={nothing} />
          <LossRecoverSection
            {...STEP}
            phase="form"
            error="settings.rpin.error.sms-invalid"
            sms={SMS}
            onRecover={nothing}
          />
        </SettingsCard>
      </Show>
      <Show name="unbinding the card: press through its steps" column>
        <UnbindCard />
      </Show>
    </div>
  );
}

/**
 * Keeps the phase in its own state, so that presses lead through the section without any request:
 * `entry`, `guard-has-data`, `confirm`, `done`. Recovering first and cancelling both lead back to
 * `entry`.
 */
function UnbindCard() {
  const [phase, setPhase] = useState<UnbindCardPhase>('entry');
  return (
    <UnbindCardSection
      phase={phase}
      onStart={() => setPhase('guard-has-data')}
      onRecoverFirst={() => setPhase('entry')}
      onProceed={() => setPhase('confirm')}
      onConfirm={() => setPhase('done')}
      onCancel={() => setPhase('entry')}
    />
  );
}

/**
 * The answers are functions, but the values around them are made once, when the module loads:
 * `Date.now()` in `update-latest` is the time of loading, not of opening the scene.
 */
export const section: Section = {
  title: 'Settings',
  Content: Steps,
  scenes: {
    account: item('account-info', OPEN),
    profile: item('profile'),
    'profile-no-card': item('profile', NO_CARD),
    credentials: item('credentials'),
    privacy: item('privacy'),
    card: item('card'),
    'card-absent': item('card', NO_CARD),
    'card-pin-required': item('card', PIN_REQUIRED),
    pin: item('pin', { 'settings.changePin': () => ({ ok: false, reason: 'wrong-pin', remaining: 2 }) }),
    'pin-drive-open': item('pin', {
      ...OPEN,
      'settings.changePin': () => ({ ok: false, reason: 'space-open' }),
    }),
    'pin-forgotten': item('pin', PIN_REQUIRED),
    'pin-reset': item('pin', card({ kind: 'pin-required', newPinDue: true })),
    'pin-locked': item('pin', card({ kind: 'pin-locked' })),
    'signing-out': {
      ...item('account-info', {
        ...card({ kind: 'open-unknown', delay: 'closing' }),
        'settings.logout': never,
      }),
      // This replaces the `prepare` that `item` made, so it has to ask for the settings item
      // itself. Returning the walk's promise keeps the scene from standing before both presses are
      // done. The logout then gets no answer, which holds the page in the middle of signing out.
      prepare: () => {
        requestSettingsItem('account-info');
        return walk(['settings.acct.logout', '[data-testid="logout-confirm"]']);
      },
    },
    computers: item('computers', OPEN),
    'computers-full': item('computers', {
      'settings.authorizedPcs': () => ({
        kind: 'known',
        computers: [1, 2, 3, 4, 5].map((n) => ({ id: `${n}`, name: `DESKTOP-${n}`, current: false })),
      }),
    }),
    loss: item('loss', { ...NO_CARD, 'settings.lossState': () => ({ kind: 'reportable' }) }),
    'loss-reported': item('loss', {
      ...card({ kind: 'card-lost' }),
      'settings.lossState': () => ({ kind: 'lost' }),
    }),
    'loss-adoptable': item('loss', { 'activation.adoptStatus': () => ({ available: true }) }),
    'update-latest': update({ phase: 'up-to-date', lastCheckedAt: Date.now() }),
    'update-available': update({
      phase: 'available',
      latestVersion: '1.3.0',
      releaseNotes: '加密空间打开更快。\n修正了若干问题。',
    }),
    'update-downloading': update({ phase: 'downloading', downloadedBytes: 42, totalBytes: 100 }),
    'update-ready': update({ phase: 'ready', latestVersion: '1.3.0' }),
    'update-untrusted': update({
      phase: 'error',
      failedDuring: 'download',
      errorCode: 'UPDATE_CHECKSUM_MISMATCH',
    }),
    check: item('check'),
    'support-info': item('support-info'),
    faq: item('faq'),
    about: item('about'),
    legal: item('legal'),
    'third-party': item('third-party'),
  },
};
