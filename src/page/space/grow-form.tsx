/*
 * Lets the user pick a larger size for the drive, confirm it in a dialog and send the request for
 * the job. The figures and options arrive in info, while the choice, the dialog and the submission
 * are local state. submit runs from the dialog's confirm button and closes the dialog whatever the
 * answer: an accepted job is handed to onSubmitted by its task id, a refused one becomes an error
 * text in the form.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useId, useRef, useState } from 'react';
import type { SpaceGrowResult } from '#shared/space';
import { GIB } from '#shared/storage-sizes';
import { Alert, Button, Dialog, DialogActions, DialogContent, DialogTitle, SelectField } from '../kit';
import { formatGiB } from '../lib/format-bytes';
import { reveal } from '../lib/reveal';
import { CapacityFacts, type CapacityReady } from './capacity-facts';

/**
 * Covers every failure reason of the result type, so a new reason doesn't compile until it has a
 * text. Three of them share the text for unreadable figures.
 */
const REFUSALS: Readonly<Record<Extract<SpaceGrowResult, { state: 'failed' }>['reason'], TextKey>> = {
  'disk-space': 'tasks.reason.space-grow-disk',
  unsupported: 'settings.cap.unsupported',
  'not-ready': 'space.capacity.unreadable',
  invalid: 'space.capacity.unreadable',
  pending: 'space.capacity.unreadable',
};

const NOTES: readonly TextKey[] = [
  'settings.cap.confirm.n1',
  'settings.cap.confirm.n2',
  'settings.cap.confirm.n3',
  'settings.cap.confirm.n4',
  'settings.cap.confirm.n5',
];

/**
 * An unknown size becomes a dash, so that it can't be mistaken for a size of zero.
 */
const sizeText = (bytes: number | null) => (bytes === null ? '—' : formatGiB(bytes));

/** Chooses a larger size and, once that is confirmed, submits the job. */
export function GrowForm({
  info,
  onSubmitted,
}: {
  info: CapacityReady;
  onSubmitted: (taskId: string) => void;
}) {
  const { supported, options, configuredBytes, hostFreeBytes } = info;
  // The first option that can be chosen, in the order given: with 64 not ok and 128 ok it is 128.
  // It is null when none is ok, which brings up the disk space error and disables the grow button.
  const first = options.find(({ ok }) => ok)?.targetGiB ?? null;
  // The target is kept together with the default it was chosen under, so that a later change of
  // the default can be noticed.
  const [choice, setChoice] = useState({ first, target: first });
  const [confirmOpen, setConfirmOpen] = useState(false);
  // While this is true neither Escape nor the cancel button closes the dialog, so it stays until
  // the answer has come.
  const [submitting, setSubmitting] = useState(false);
  const [submitError, setSubmitError] = useState<TextKey | null>(null);
  // Takes the first focus in the dialog, so that pressing Enter straight away cancels and doesn't
  // submit.
  const cancel = useRef<HTMLButtonElement>(null);
  const heading = useId();
  // Resets the choice while drawing, once new info has moved the default. If first goes from 64 to
  // 128, an earlier choice of 256 gives way to 128; as long as first stays the same, the choice is
  // kept. The condition is needed to end the redraw: after the reset both values agree.
  if (choice.first !== first) setChoice({ first, target: first });

  // These returns have to stay below the hooks, which React needs to run in the same order on each
  // draw.
  if (!supported) return <p data-testid="cap-unsupported">{lookup('settings.cap.unsupported')}</p>;
  if (options.length === 0) return <p>{lookup('settings.cap.at-max')}</p>;

  const { target } = choice;
  const targetBytes = target === null ? null : target * GIB;
  // With a target of 128 and 64 * GIB bytes configured, the difference is 64 * GIB bytes. If
  // either side is unknown there is no difference to show, and the dash appears.
  const increase = sizeText(
    targetBytes === null || configuredBytes === null ? null : targetBytes - configuredBytes,
  );
  const close = () => setConfirmOpen(false);

  async function submit() {
    // The null check also narrows target for the request below, and the other one drops a click
    // that comes while a submission is running.
    if (target === null || submitting) return;
    setSubmitting(true);
    setSubmitError(null);
    // A rejected call is turned into an ordinary refusal, so the lines below run in that case too
    // and the dialog can't stay stuck in its submitting state. The user then sees the same text as
    // for not-ready.
    const result = await cvlClient.space
      .growCapacity({ targetGiB: target })
      .catch((): SpaceGrowResult => ({ state: 'failed', reason: 'not-ready' }));
    setSubmitting(false);
    close();
    if (result.state === 'submitted') onSubmitted(result.taskId);
    else setSubmitError(REFUSALS[result.reason]);
  }

  return (
    <>
      <SelectField
        label={lookup('settings.cap.field.target')}
        containerTestId="cap-target"
        value={String(target ?? '')}
        options={options.map(({ targetGiB, ok }) => ({
          value: String(targetGiB),
          label: ok ? `${targetGiB} GiB` : `${targetGiB} GiB · ${lookup('settings.cap.disk-short')}`,
          disabled: !ok,
        }))}
        onChange={(value) => setChoice({ first, target: Number(value) })}
      />
      <p data-testid="cap-delta">{`${lookup('settings.cap.field.delta')}：${increase}`}</p>
      {first === null && <Alert severity="error">{lookup('tasks.reason.space-grow-disk')}</Alert>}
      <p className="cvl-capacity__note">{lookup('settings.cap.note')}</p>
      {submitError && (
        <Alert ref={reveal} severity="error" data-testid="cap-submit-error">
          {lookup(submitError)}
        </Alert>
      )}
      <Button
        variant="outline"
        className="cvl-capacity__grow"
        disabled={target === null}
        onClick={() => setConfirmOpen(true)}
        data-testid="cap-grow"
      >
        {lookup('settings.cap.grow')}
      </Button>

      <Dialog
        open={confirmOpen}
        labelledBy={heading}
        initialFocusRef={cancel}
        onEscape={submitting ? undefined : close}
        data-testid="cap-dialog"
      >
        <DialogTitle id={heading}>{lookup('settings.cap.confirm.title')}</DialogTitle>
        <DialogContent>
          <div className="cvl-capacity__card">
            <CapacityFacts
              rows={[
                { label: 'settings.cap.field.current', value: sizeText(configuredBytes) },
                { label: 'settings.cap.field.target', value: sizeText(targetBytes) },
                { label: 'settings.cap.field.delta', value: increase },
                { label: 'settings.cap.field.host-free', value: sizeText(hostFreeBytes) },
              ]}
            />
            <ul className="cvl-capacity__notes">
              {NOTES.map((note) => (
                <li key={note}>{lookup(note)}</li>
              ))}
            </ul>
            <Alert severity="warning" role="note">
              {lookup('settings.cap.confirm.driver')}
            </Alert>
          </div>
        </DialogContent>
        <DialogActions>
          <Button ref={cancel} disabled={submitting} onClick={close}>
            {lookup('settings.cap.confirm.cancel')}
          </Button>
          <Button variant="filled" loading={submitting} onClick={submit} data-testid="cap-confirm">
            {lookup('settings.cap.confirm.ok')}
          </Button>
        </DialogActions>
      </Dialog>
    </>
  );
}
