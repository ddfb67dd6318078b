/*
 * Finds a person by account or phone and sends them a contact request, in two steps within one
 * dialog. While `found` is null the search form shows; a hit fills it, and AddContactCandidateStep
 * then shows the person with the actions that offerFor allows. The requests go through `during`,
 * which keeps the shared busy and error state. A request whose outcome is unknown must be checked
 * before it can be sent again, and the dialog leaves closing itself to the callbacks of its
 * parent.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { type FormEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import type { SearchCandidate } from '#shared/conversation';
import { contactDisplayName, contactSecondaryLine } from '../conversation/names';
import { Person } from '../conversation/person';
import { FieldError } from '../files/flow-parts';
import {
  AddPersonIcon,
  Alert,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  OutlineInput,
  Tabs,
} from '../kit';
import { reveal } from '../lib/reveal';
import './contacts.css';

type By = 'account' | 'phone';

/** `unknown`: a request may have gone out, so none is offered until a check says that it hasn't. */
interface Found {
  candidate: SearchCandidate;
  unknown: boolean;
}

/**
 * Reasons that have a text of their own. Search results outside this table are told as not found.
 */
const SEARCH_FAILURE_KEYS: Readonly<Record<string, TextKey>> = {
  'rate-limited': 'conv.add.rate-limited',
  self: 'conv.add.self',
  network: 'conv.contacts.op.failed',
  failed: 'conv.contacts.op.failed',
};

const SEND_FAILURE_KEYS: Readonly<Record<string, TextKey>> = {
  cooldown: 'conv.add.cooldown',
  self: 'conv.add.self',
};
/**
 * Reasons that make the found candidate useless for sending: the user has to search again to get a
 * new one.
 */
const SEARCH_AGAIN = ['search-again', 'proof-invalid', 'not-found'];
/**
 * Stands in for a rejected call. The request may have arrived even though its answer didn't, so a
 * rejection can't count as a failure.
 */
const UNKNOWN = { state: 'unknown' } as const;

export interface AddContactDialogProps {
  onClose: () => void;
  onSent: (outcome: 'sent' | 'accepted') => void;
  onOpenExisting: (userId: string) => void;
  onGoIncoming: () => void;
}

/** Open for as long as it is mounted. */
export function AddContactDialog({ onClose, onSent, onOpenExisting, onGoIncoming }: AddContactDialogProps) {
  const { conversation } = cvlClient;
  const titleId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [by, setBy] = useState<By>('account');
  const [query, setQuery] = useState('');
  const [found, setFound] = useState<Found | null>(null);
  const [error, setError] = useState<TextKey | null>(null);
  const [busy, setBusy] = useState(false);
  const finding = found === null;
  // Runs on opening and whenever the candidate is dropped, before the browser paints. In the
  // candidate step the field isn't mounted, hence the condition.
  useLayoutEffect(() => {
    if (finding) field.current?.focus();
  }, [finding]);

  // Marks the dialog busy and clears the last error until the request settles. A rejection passes
  // through, so each caller adds its own catch.
  function during<Result>(request: Promise<Result>): Promise<Result> {
    setBusy(true);
    setError(null);
    return request.finally(() => setBusy(false));
  }

  async function search(event: FormEvent) {
    event.preventDefault();
    // The form can be submitted from the keyboard too, so a running search and a blank query are
    // stopped here as well as at the button.
    if (busy || query.trim() === '') return;
    field.current?.focus();
    // An input method may have written the digits full-width.
    const plain = query.normalize('NFKC').trim();
    const result = await during(conversation.search({ by, query: plain })).catch(
      () => ({ state: 'failed', reason: 'failed' }) as const,
    );
    // The table is consulted only for a failed search. With 'rate-limited' its own text is shown;
    // a reason that isn't listed, or a state other than done and failed, ends at the not-found
    // text.
    if (result.state === 'done') setFound({ candidate: result.candidate, unknown: false });
    else setError((result.state === 'failed' && SEARCH_FAILURE_KEYS[result.reason]) || 'conv.add.not-found');
  }

  async function send(candidate: SearchCandidate) {
    const result = await during(conversation.sendRequest({ userId: candidate.userId })).catch(() => UNKNOWN);
    // A request that crossed the other person's has made them a contact.
    if (result.state === 'done') return onSent(result.contact?.state === 'active' ? 'accepted' : 'sent');
    // Keeps the person on show but turns the main button from sending to checking, which prevents
    // a second request on top of one that may exist.
    if (result.state === 'unknown') return setFound({ candidate, unknown: true });
    // Other failures leave the candidate in place, so the user can try again from the same step.
    // After 'cooldown', for example, the send button is still there with the error above it.
    if (!SEARCH_AGAIN.includes(result.reason))
      return setError(SEND_FAILURE_KEYS[result.reason] ?? 'conv.contacts.op.failed');
    // Back to the search form. The query is still in state, so it can be sent again or corrected
    // without retyping.
    setFound(null);
    setError('conv.add.not-found');
  }

  async function check(candidate: SearchCandidate) {
    // Only a clear answer ends the doubt. After a failure or another unknown, `found` stays marked
    // unknown and the check button remains.
    const result = await during(conversation.checkRequest({ userId: candidate.userId })).catch(() => UNKNOWN);
    if (result.state === 'failed') setError('conv.contacts.op.failed');
    if (result.state !== 'done') return;
    // Pending and accepted mean that the earlier request did arrive, so they are reported like a
    // send that succeeded. 'not-sent' clears the mark, which brings the send button back. Any
    // other answer, such as 'declined', shows the closed text and leaves the check in place.
    if (result.request === 'pending') onSent('sent');
    else if (result.request === 'accepted') onSent('accepted');
    else if (result.request === 'not-sent') setFound({ candidate, unknown: false });
    else setError('conv.contacts.op.closed');
  }

  const queryLabel = lookup(by === 'phone' ? 'conv.add.query.phone' : 'conv.add.query.account');
  return (
    <Dialog
      open
      labelledBy={titleId}
      initialFocusRef={field}
      onEscape={busy ? undefined : onClose}
      data-testid="add-contact-dialog"
    >
      <DialogTitle id={titleId} icon={<AddPersonIcon />}>
        {lookup('conv.add.title')}
      </DialogTitle>
      {found ? (
        <AddContactCandidateStep
          {...{ found, busy, error, onClose, onGoIncoming }}
          onBack={() => {
            // The error belongs to this candidate, and the search form would otherwise show it
            // under its field.
            setFound(null);
            setError(null);
          }}
          onSend={() => send(found.candidate)}
          onCheck={() => check(found.candidate)}
          onOpenExisting={() => onOpenExisting(found.candidate.userId)}
        />
      ) : (
        <form onSubmit={search} noValidate>
          <DialogContent className="cvl-add-contact">
            <Tabs<By>
              aria-label={lookup('conv.add.title')}
              value={by}
              items={[
                { value: 'account', label: lookup('conv.add.by.account') },
                { value: 'phone', label: lookup('conv.add.by.phone') },
              ]}
              onChange={(value) => {
                // The typed query is kept when the tab changes, but an error about the other kind
                // of search no longer applies.
                setBy(value);
                setError(null);
                // The arrow keys take the focus back to the tabs.
                field.current?.focus();
              }}
            />
            <OutlineInput
              ref={field}
              label={queryLabel}
              labelHidden
              placeholder={queryLabel}
              type={by === 'phone' ? 'tel' : 'text'}
              autoComplete="off"
              value={query}
              readOnly={busy}
              error={error !== null}
              helperText={error && <FieldError text={error} />}
              onChange={({ target }) => {
                setQuery(target.value);
                setError(null);
              }}
              data-testid="add-contact-query"
            />
          </DialogContent>
          <DialogActions>
            <Button disabled={busy} onClick={onClose}>
              {lookup('conv.add.cancel')}
            </Button>
            <Button
              type="submit"
              variant="filled"
              loading={busy}
              disabled={query.trim() === ''}
              data-testid="add-contact-find"
            >
              {lookup('conv.add.find')}
            </Button>
          </DialogActions>
        </form>
      )}
    </Dialog>
  );
}

/**
 * These are the names of the step's callback props themselves, so an action can be used directly
 * as the key to its handler and to its entry in BUTTONS.
 */
type StepAction = 'onBack' | 'onClose' | 'onSend' | 'onCheck' | 'onOpenExisting' | 'onGoIncoming';

const BUTTONS: Readonly<Record<StepAction, { label: TextKey; testId: string }>> = {
  onBack: { label: 'conv.add.back', testId: 'add-contact-back' },
  onClose: { label: 'conv.add.close', testId: 'add-contact-close' },
  onSend: { label: 'conv.add.send', testId: 'add-contact-send' },
  onCheck: { label: 'conv.add.check', testId: 'add-contact-check' },
  onOpenExisting: { label: 'conv.contacts.open', testId: 'add-contact-open' },
  onGoIncoming: { label: 'conv.add.go-handle', testId: 'add-contact-incoming' },
};

/**
 * Picks the note and the buttons for a candidate. The doubt about a request comes first, because
 * `existing` dates from the search and can't tell what the later request did.
 */
function offerFor({ candidate, unknown }: Found): { note: TextKey; lesser?: StepAction; main: StepAction } {
  if (unknown) return { note: 'conv.add.unknown', lesser: 'onClose', main: 'onCheck' };
  switch (candidate.existing) {
    case 'active':
      return { note: 'conv.add.already-contact', lesser: 'onClose', main: 'onOpenExisting' };
    case 'outgoing':
      // The user's own request is already waiting, so closing is the main action and there is no
      // lesser one.
      return { note: 'conv.add.already-outgoing', main: 'onClose' };
    case 'incoming':
      return { note: 'conv.add.already-incoming', lesser: 'onClose', main: 'onGoIncoming' };
    default:
      // No relationship that stands in the way: the request can be sent, or the user goes back to
      // search for someone else.
      return { note: 'conv.add.explain', lesser: 'onBack', main: 'onSend' };
  }
}

type CandidateStepProps = Record<StepAction, () => void> & {
  found: Found;
  busy: boolean;
  error: TextKey | null;
};

function AddContactCandidateStep({ found, busy, error, ...actions }: CandidateStepProps) {
  const { note, lesser, main } = offerFor(found);
  // The name helpers are given a remark along with the person; a search candidate is shown without
  // one.
  const person = { ...found.candidate, remark: null };
  const button = (action: StepAction) => ({
    onClick: actions[action],
    children: lookup(BUTTONS[action].label),
    'data-testid': BUTTONS[action].testId,
  });
  return (
    <>
      <DialogContent className="cvl-add-contact">
        <div className="cvl-add-contact__candidate" data-testid="add-contact-candidate">
          <Person size={48} name={contactDisplayName(person)} secondary={contactSecondaryLine(person)} />
        </div>
        {found.unknown ? (
          <Alert severity="warning">{lookup(note)}</Alert>
        ) : (
          <p role="status">{lookup(note)}</p>
        )}
        {error && (
          <Alert ref={reveal} severity="error">
            {lookup(error)}
          </Alert>
        )}
      </DialogContent>
      <DialogActions>
        {lesser && <Button {...button(lesser)} disabled={busy} />}
        <Button {...button(main)} variant="filled" loading={busy} />
      </DialogActions>
    </>
  );
}
