/*
 * Changes the card's PIN, or leads to the point where that is possible. PinSettings holds the
 * request, its busy state and its last failure, and shows one of two views: the form while the
 * card is verified, otherwise its status with the ways to verify it or to reset a forgotten PIN.
 * The form checks its fields, passes the two PINs up and empties itself at once. The answer comes
 * back down as a failure, which can end the verification, so it is kept above both views and
 * handed to whichever is shown.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';
import type { PinChangeResult } from '#shared/settings';
import { Alert, Button, type Severity, useTell } from '../../kit';
import { reveal } from '../../lib/reveal';
import { ClosingWait, useCloseFailure } from '../../space/closing-wait';
import { useHardwarePinDialog } from '../../space/use-hardware-pin-dialog';
import { type CardStatusView, useCardStatusView } from '../card-status-view';
import { Actions, Note, SettingsForm, SettingsItem, SettingsSection, StatusLine } from '../parts/layout';
import { useFields } from '../parts/use-fields';
import { CardPinInput } from './card-pin-input';
import { CardStatusRow, VerifyPinButton } from './card-status-row';
import { validatePinChange } from './pin-rules';
import { ResetPinFlow, type ResetPinPhase } from './reset-pin-flow';

type PinChangeFailure = Extract<PinChangeResult, { ok: false }>;

/**
 * The keys name the fields for useFields and for validatePinChange alike, and the order is the one
 * on the page.
 */
const PIN_CHANGE_FIELDS = [
  { key: 'current', labelKey: 'settings.pin.field.current', testId: 'pin-field-current' },
  { key: 'next', labelKey: 'settings.pin.field.new', testId: 'pin-field-next' },
  { key: 'confirm', labelKey: 'settings.pin.field.confirm', testId: 'pin-field-confirm' },
] as const;

/**
 * A title does more than head the alert: change() also announces the failures that have one. These
 * are 'locked' and 'unknown', the same two that outlastsForm picks.
 */
const FAILURE_ALERTS: Readonly<
  Record<PinChangeFailure['reason'], { severity: Severity; title?: TextKey; text: TextKey }>
> = {
  'wrong-pin': { severity: 'error', text: 'pin.verify.wrong' },
  locked: { severity: 'error', title: 'pin.verify.locked.title', text: 'settings.pin.locked.desc' },
  unknown: { severity: 'warning', title: 'settings.pin.unknown.title', text: 'settings.pin.unknown.desc' },
  'space-open': { severity: 'warning', text: 'settings.pin.space-open' },
  'not-ready': { severity: 'error', text: 'settings.pin.failed' },
  failed: { severity: 'error', text: 'settings.pin.failed' },
};

/** These end the card's verification, and must be read after it. */
const outlastsForm = (failure: PinChangeFailure | null) =>
  failure?.reason === 'locked' || failure?.reason === 'unknown';

export function PinSettings() {
  const spaceOpen = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind === 'open');
  const view = useCardStatusView();
  const { verified } = view;
  const { openPin, pinDialog } = useHardwarePinDialog();
  const tell = useTell();
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<PinChangeFailure | null>(null);

  // A PIN that the card has just accepted settles whatever was in doubt.
  const [wasVerified, setWasVerified] = useState(verified);
  // Setting state during the render makes React start over before the children see the old
  // failure, and the comparison keeps that from looping. When the verification is lost the failure
  // stays, as PinUnavailable may have to show it.
  if (verified !== wasVerified) {
    setWasVerified(verified);
    if (verified) setFailure(null);
  }

  // A call that fails without an answer counts as 'unknown', because the card may or may not have
  // taken the new PIN by then. Both PINs come as arguments, so the form can empty its fields while
  // this still waits.
  async function change(currentPin: string, newPin: string) {
    setBusy(true);
    setFailure(null);
    const answer = await cvlClient.settings
      .changePin({ currentPin, newPin })
      .catch((): PinChangeResult => ({ ok: false, reason: 'unknown' }));
    // Busy ends before the failure is set: the form's effect then finds the first field enabled,
    // and a disabled one couldn't take the focus.
    setBusy(false);
    if (answer.ok) {
      tell('success', 'settings.pin.done');
      return;
    }
    setFailure(answer);
    const { severity, title } = FAILURE_ALERTS[answer.reason];
    if (title) tell(severity, title);
  }

  return (
    <>
      {verified ? (
        <PinChangeForm
          spaceOpen={spaceOpen}
          busy={busy}
          failure={failure}
          onChange={change}
          onCancel={() => setFailure(null)}
        />
      ) : (
        <PinUnavailable view={view} failure={outlastsForm(failure) ? failure : null} onVerify={openPin} />
      )}
      {pinDialog}
    </>
  );
}

interface PinUnavailableProps {
  view: CardStatusView;
  /**
   * Null, or one of the two failures that outlastsForm lets through; a wrong PIN, for one, is told
   * in the form alone.
   */
  failure: PinChangeFailure | null;
  onVerify: () => void;
}

function PinUnavailable({ view, failure, onVerify }: PinUnavailableProps) {
  // Lasts as long as this view. Once the card is verified the form takes its place, and the next
  // time the flow begins at 'entry' again.
  const [reached, setReached] = useState<ResetPinPhase>('entry');
  // Nothing may invite the old PIN then, each try of which brings the lock nearer.
  const awaitsNewPin = view.pin === 'reset';
  return (
    <SettingsItem data-testid="pin-unavailable">
      {!awaitsNewPin && (
        <SettingsSection titleKey="settings.pin.title">
          <CardStatusRow
            view={view}
            action={view.pin === 'required' && <VerifyPinButton onClick={onVerify} testId="pin-verify" />}
          />
          {failure && <PinChangeFailureAlert failure={failure} />}
        </SettingsSection>
      )}
      <ResetPinFlow pin={view.pin} reached={reached} onPhase={setReached} />
    </SettingsItem>
  );
}

interface PinChangeFormProps {
  spaceOpen: boolean;
  busy: boolean;
  failure: PinChangeFailure | null;
  onChange: (currentPin: string, newPin: string) => void;
  onCancel: () => void;
}

function PinChangeForm({ spaceOpen, busy, failure, onChange, onCancel }: PinChangeFormProps) {
  const { values, field, accepts, empty } = useFields(PIN_CHANGE_FIELDS.map(({ key }) => key));

  // The fields were disabled and emptied, so another try begins at the first.
  const firstId = field('current').id;
  // Runs for each new failure object, so a second wrong PIN brings the focus back just as the
  // first did.
  useEffect(() => {
    if (failure) document.getElementById(firstId)?.focus();
  }, [failure, firstId]);

  // With the new PIN equal to a well-formed current one and a repetition filled in, the only error
  // is 'same', under the new PIN, and nothing is sent. The fields are checked before busy is, so
  // mistakes are told even then. Emptying comes after the values are handed over, and no PIN stays
  // in the fields during the request.
  function submit() {
    if (!accepts(validatePinChange(values)) || busy) return;
    onChange(values.current, values.next);
    empty();
  }

  // The card stays verified, so this leaves no view: it clears the fields here and the failure in
  // PinSettings.
  function cancel() {
    empty();
    onCancel();
  }

  // The standing warning about the open space gives way once a refusal says the same, or it would
  // be read twice.
  return (
    <SettingsSection titleKey="settings.pin.title" data-testid="pin-form">
      <SettingsForm onSubmit={submit}>
        <Note>{lookup('settings.pin.desc')}</Note>
        {spaceOpen && failure?.reason !== 'space-open' && (
          <Alert severity="warning" role="note" data-testid="pin-space-open">
            {lookup('settings.pin.space-open')}
          </Alert>
        )}
        {/* How it closes: no screen does that. */}
        {spaceOpen && <Note>{lookup('activation.space.about-card')}</Note>}
        {PIN_CHANGE_FIELDS.map(({ key, ...input }) => (
          <CardPinInput key={key} {...field(key)} {...input} disabled={busy} />
        ))}
        <Alert severity="info" role="note">
          {lookup('settings.pin.notice')}
        </Alert>
        {busy && (
          <StatusLine tone="primary" role="status" data-testid="pin-changing">
            {lookup('settings.pin.changing')}
          </StatusLine>
        )}
        {busy && <ClosingWait />}
        {failure && <PinChangeFailureAlert failure={failure} />}
        <Actions confirmFirst>
          <Button type="submit" variant="filled" loading={busy} data-testid="pin-submit">
            {lookup('settings.pin.submit')}
          </Button>
          <Button disabled={busy} onClick={cancel} data-testid="pin-cancel">
            {lookup('settings.pin.cancel')}
          </Button>
        </Actions>
      </SettingsForm>
    </SettingsSection>
  );
}

function PinChangeFailureAlert({ failure }: { failure: PinChangeFailure }) {
  const { severity, title, text } = FAILURE_ALERTS[failure.reason];
  // Called for every reason, since a hook can't depend on a condition, though its text is used for
  // 'space-open' alone.
  const closeFailure = useCloseFailure();
  // Compared with undefined further down, so that 0 tries left would still be told.
  const remaining = failure.reason === 'wrong-pin' ? failure.remaining : undefined;
  return (
    <Alert
      ref={reveal}
      severity={severity}
      title={title && lookup(title)}
      data-reason={failure.reason}
      data-testid="pin-result"
    >
      {lookup(failure.reason === 'space-open' ? closeFailure(text) : text)}
      {remaining !== undefined && ` ${lookup('pin.verify.remaining', { n: remaining })}`}
    </Alert>
  );
}
