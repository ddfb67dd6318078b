/*
 * Edits the remark kept for one contact and saves it through `cvlClient`. The field starts from
 * the contact's current remark, and the trimmed text is what gets counted and sent. A refusal
 * keeps the dialog up with the reason under the field until the user types again. A saved or an
 * unknown outcome ends in a notice and then `onDone`. The dialog can't close itself: the caller
 * has to unmount it from either callback.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type FormEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import { type Contact, REMARK_MAX_LENGTH } from '#shared/conversation';
import { FieldError } from '../files/flow-parts';
import {
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  EditIcon,
  OutlineInput,
  useTell,
} from '../kit';

/**
 * A reason that isn't listed here gets the general failure text in `save`.
 */
const REFUSAL_KEYS: Readonly<Record<string, TextKey>> = {
  'too-long': 'conv.remark.too-long',
  invalid: 'conv.remark.invalid',
  'not-saved': 'conv.remark.not-saved',
};

export interface RemarkDialogProps {
  contact: Contact;
  onClose: () => void;
  /** The remark was saved, or may have been; the user has been told which. */
  onDone: () => void;
}

/** Open for as long as it is mounted. */
export function RemarkDialog({ contact, onClose, onDone }: RemarkDialogProps) {
  const titleId = useId();
  const tell = useTell();
  const field = useRef<HTMLInputElement>(null);
  const [value, setValue] = useState(contact.remark ?? '');
  const [error, setError] = useState<TextKey | null>(null);
  const [busy, setBusy] = useState(false);
  const remark = value.trim();
  // Spreading counts code points, so '👍' is 1 here, where `length` would give 2.
  const count = [...remark].length;
  // Typing replaces the old remark.
  useLayoutEffect(() => field.current?.select(), []);

  async function save(event: FormEvent) {
    event.preventDefault();
    // One save at a time: a submit that comes while another is running is dropped.
    if (busy) return;
    field.current?.focus();
    if (count > REMARK_MAX_LENGTH) return setError('conv.remark.too-long');
    setBusy(true);
    setError(null);
    // A remark that is blank after trimming goes out as null. A rejected call doesn't tell whether
    // the remark was stored, so it becomes 'unknown' and ends in a warning instead of a refusal.
    const result = await cvlClient.conversation
      .setRemark({ userId: contact.userId, remark: remark || null })
      .catch(() => ({ state: 'unknown' }) as const);
    setBusy(false);
    if (result.state === 'failed') return setError(REFUSAL_KEYS[result.reason] ?? 'conv.contacts.op.failed');
    if (result.state === 'saved') tell('success', 'conv.contacts.done.remark');
    else tell('warning', 'conv.remark.unknown');
    onDone();
  }

  return (
    <Dialog open labelledBy={titleId} onEscape={busy ? undefined : onClose} data-testid="remark-dialog">
      <DialogTitle id={titleId} icon={<EditIcon />}>
        {lookup('conv.remark.title')}
      </DialogTitle>
      <form onSubmit={save} noValidate>
        <DialogContent>
          <OutlineInput
            ref={field}
            label={lookup('conv.remark.field')}
            value={value}
            autoComplete="off"
            readOnly={busy}
            error={error !== null || count > REMARK_MAX_LENGTH}
            helperText={error ? <FieldError text={error} /> : lookup('conv.remark.hint', { count })}
            onChange={({ target }) => {
              setValue(target.value);
              setError(null);
            }}
            data-testid="remark-field"
          />
        </DialogContent>
        <DialogActions>
          <Button disabled={busy} onClick={onClose}>
            {lookup('conv.add.cancel')}
          </Button>
          <Button type="submit" variant="filled" loading={busy} data-testid="remark-save">
            {lookup('conv.remark.save')}
          </Button>
        </DialogActions>
      </form>
    </Dialog>
  );
}
