/*
 * Draws the card PIN prompt from its props and keeps no PIN or outcome of its own. `view.kind`
 * picks the title, description, icon tone, body and second button. Typed text leaves through
 * `onChange` and comes back as `value`; a submitted form leads to `onSubmit`, and the caller
 * answers with a new `view`. The one thing done here unasked is moving the focus to the field when
 * an error appears.
 */
import { lookup } from '@corvel/i18n';
import { type FormEvent, useEffect, useId, useRef } from 'react';
import { Button } from '../button/button';
import { Dialog, DialogActions, DialogContent, DialogTitle } from '../dialog/dialog';
import { PinPadIcon } from '../icons';
import { OutlineInput } from '../input/outline-input';
import type { PinDialogView } from './pin-dialog-view';
import './pin-verify-dialog.css';

/** Why the PIN is asked for. */
export type PinPurpose =
  | 'open-space'
  | 'return-task'
  | 'view-assets'
  | 'view-contacts'
  | 'view-hardware'
  | 'view-cloud';

export interface PinVerifyDialogProps {
  open: boolean;
  purpose: PinPurpose;
  view: PinDialogView;
  value: string;
  onChange: (text: string) => void;
  /** Never called while a verification is under way. */
  onSubmit: () => void;
  /**
   * Called by the back button and by Escape, but by neither while a verification is under way.
   */
  onBack: () => void;
  /**
   * The button for it shows only if this is given and the `unknown` view has `canRecheck`.
   */
  onRecheck?: () => void;
}

/**
 * Indexed directly by `purpose`, so a new `PinPurpose` needs an entry here.
 */
const PURPOSE_TEXTS = {
  'open-space': 'pin.verify.desc.open-space',
  'return-task': 'pin.verify.desc.return-task',
  'view-assets': 'pin.verify.desc.view-assets',
  'view-contacts': 'pin.verify.desc.view-contacts',
  'view-hardware': 'pin.verify.desc.view-hardware',
  'view-cloud': 'pin.verify.desc.view-cloud',
} as const;

const ERROR_TEXTS = {
  required: 'pin.verify.error.required',
  format: 'pin.verify.error.format',
  wrong: 'pin.verify.wrong',
} as const;

/** From here on the user is told how many tries are left. */
const FEW_TRIES = 3;

/** The one place where the card's PIN is asked for in daily use. `usePinDialog` drives it. */
export function PinVerifyDialog({
  open,
  purpose,
  view,
  value,
  onChange,
  onSubmit,
  onBack,
  onRecheck,
}: PinVerifyDialogProps) {
  const titleId = useId();
  const descriptionId = `${titleId}-desc`;
  // The submit button stands outside the form, among the actions, and reaches it by this id.
  const formId = `${titleId}-form`;
  const field = useRef<HTMLInputElement>(null);
  const submitting = view.kind === 'input' && view.submitting === true;
  const error = view.kind === 'input' ? view.error : undefined;

  // Runs when the error changes, so a re-render with the same error leaves the focus where the
  // user has put it.
  useEffect(() => {
    if (error) field.current?.focus({ preventScroll: true });
  }, [error]);

  function submit(event: FormEvent) {
    // Without this the browser would send the form itself and load a page.
    event.preventDefault();
    // The field stays focusable during a verification, so the rule that `onSubmit` isn't called
    // then is kept here, not left to the button.
    if (!submitting) onSubmit();
  }

  // `noValidate` leaves the judgement to the caller, whose verdict comes back in `view.error`. The
  // numeric input mode also makes `OutlineInput` turn full-width digits into plain ones. While
  // submitting, the field is read-only and not disabled, since a disabled input could not hold the
  // focus.
  return (
    <Dialog
      open={open}
      labelledBy={titleId}
      describedBy={descriptionId}
      onEscape={submitting ? undefined : onBack}
      className="cvl-pin-dialog"
      data-testid="pin-verify-dialog"
    >
      <DialogTitle
        id={titleId}
        subtitleId={descriptionId}
        icon={<PinPadIcon />}
        iconTone={TONES[view.kind]}
        subtitle={descriptionOf(view, purpose)}
      >
        {titleOf(view)}
      </DialogTitle>
      {view.kind === 'input' && (
        <form id={formId} noValidate onSubmit={submit}>
          <DialogContent>
            <OutlineInput
              ref={field}
              id={`${titleId}-pin`}
              name="card-pin"
              type="password"
              inputMode="numeric"
              autoComplete="off"
              maxLength={8}
              label={lookup('pin.verify.field')}
              value={value}
              readOnly={submitting}
              error={error !== undefined}
              helperText={helperOf(view)}
              containerTestId="pin-verify-field"
              onChange={(event) => onChange(event.target.value)}
            />
          </DialogContent>
        </form>
      )}
      {view.kind === 'locked' && (
        <DialogContent>
          <p className="cvl-pin-dialog__note">{lookup('pin.verify.locked.stopped')}</p>
        </DialogContent>
      )}
      <DialogActions>
        <Button color="black" disabled={submitting} onClick={onBack}>
          {lookup('pin.verify.back')}
        </Button>
        {view.kind === 'input' && (
          <Button variant="filled" type="submit" form={formId} loading={submitting}>
            {lookup(submitting ? 'pin.verify.submitting' : 'pin.verify.submit')}
          </Button>
        )}
        {view.kind === 'unknown' && view.canRecheck && onRecheck && (
          <Button variant="filled" loading={view.checking} onClick={onRecheck}>
            {lookup('pin.verify.recheck')}
          </Button>
        )}
      </DialogActions>
    </Dialog>
  );
}

/**
 * Declared below the component, which is fine because it is read only at render time, after the
 * module has run.
 */
const TONES = { input: 'primary', locked: 'error', unknown: 'warning' } as const;

function titleOf(view: PinDialogView): string {
  switch (view.kind) {
    case 'input':
      return lookup('pin.verify.title');
    case 'locked':
      return lookup('pin.verify.locked.title');
    case 'unknown':
      return lookup('pin.verify.unknown.title');
  }
}

/**
 * The purpose matters only while the PIN can be entered; the other two views describe the state of
 * the card or the check.
 */
function descriptionOf(view: PinDialogView, purpose: PinPurpose): string {
  switch (view.kind) {
    case 'input':
      return lookup(PURPOSE_TEXTS[purpose]);
    case 'locked':
      return lookup('pin.verify.locked.desc');
    case 'unknown':
      return lookup('pin.verify.unknown.desc');
  }
}

/**
 * A missing count becomes 0 and so is never shown as a number. After a wrong PIN with 2 left, the
 * text for 2 tries is appended; with 5 left, 0 left or an unknown count, the error stands alone.
 */
function helperOf({ error, remaining = 0 }: Extract<PinDialogView, { kind: 'input' }>): string | undefined {
  if (!error) return undefined;
  const text = lookup(ERROR_TEXTS[error]);
  const few = error === 'wrong' && remaining >= 1 && remaining <= FEW_TRIES;
  return few ? text + lookup('pin.verify.remaining', { n: remaining }) : text;
}
