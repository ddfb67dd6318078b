/*
 * Drives the PIN dialog from local state alone, so that each of its looks can be seen by name. The
 * scenario picks the first view; typing and submitting then move the view on through the same
 * checks of an empty or malformed PIN. Going back closes the dialog and uncovers a button that
 * starts the scenario afresh.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import { CARD_PIN_RE } from '#shared/card-pin';
import { Button, type PinDialogView, PinVerifyDialog } from '../kit';
import './pin-dialog-preview.css';

/** The state of the dialog that a scenario shows; any other name gives the plain entry. */
export function pinPreviewView(scenario: string): PinDialogView {
  switch (scenario) {
    case 'wrong':
      return { kind: 'input', error: 'wrong' };
    case 'wrong-2':
      return { kind: 'input', error: 'wrong', remaining: 2 };
    case 'submitting':
      return { kind: 'input', submitting: true };
    case 'locked':
      return { kind: 'locked' };
    case 'unknown':
      return { kind: 'unknown' };
    case 'unknown-recheck':
      return { kind: 'unknown', canRecheck: true };
    // The scenario 'task' lands here as well: it changes the purpose given to the dialog, not its
    // view.
    default:
      return { kind: 'input' };
  }
}

/** Shows the card's PIN dialog in a chosen state, without a card and without any request. */
export function PinDialogPreview({ scenario }: { scenario: string }) {
  const [open, setOpen] = useState(true);
  // The initializer runs on mount only, so a later change of the scenario doesn't reach the view
  // until reopen is called.
  const [view, setView] = useState(() => pinPreviewView(scenario));
  const [value, setValue] = useState('');

  function change(text: string) {
    setValue(text);
    // The first edit after an error clears it, and the remaining count with it. Views without an
    // error, such as locked or submitting, stay as they are.
    if (view.kind === 'input' && view.error) setView({ kind: 'input' });
  }

  // A PIN that passes both checks leaves the view at submitting, since no answer ever comes here.
  function submit() {
    if (value === '') setView({ kind: 'input', error: 'required' });
    else if (!CARD_PIN_RE.test(value)) setView({ kind: 'input', error: 'format' });
    else setView({ kind: 'input', submitting: true });
  }

  // Value and view are reset along with the open flag; otherwise 'wrong-2' would come back with
  // whatever the last edit left.
  function reopen() {
    setValue('');
    setView(pinPreviewView(scenario));
    setOpen(true);
  }

  return (
    <>
      <PinVerifyDialog
        open={open}
        purpose={scenario === 'task' ? 'return-task' : 'open-space'}
        view={view}
        value={value}
        onChange={change}
        onSubmit={submit}
        onBack={() => setOpen(false)}
        onRecheck={() => setView({ kind: 'unknown', canRecheck: true })}
      />
      {!open && (
        <div className="cvl-pin-preview__reopen">
          <Button variant="soft" color="primary" size="sm" onClick={reopen}>
            {lookup('pin.verify.title')}
          </Button>
        </div>
      )}
    </>
  );
}
