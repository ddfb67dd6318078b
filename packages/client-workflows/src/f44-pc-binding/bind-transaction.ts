/*
 * Binds this computer in steps, card first and server second, and notes in the journal how far it
 * got, so that an interrupted run can be settled later. The two server requests go through
 * `attempt`, which turns failure into a `Setback` value; `settle` then either reconciles with the
 * server's record or undoes the binding on the card. Exceptions from sealing or signing aren't
 * caught and leave the journal open. The steps share one journal object, and their order decides
 * what a later settlement can find out.
 */
import { randomUUID } from 'node:crypto';
import type { TransportAnswer } from '@corvel/account-host';
import { recordOf, XCARDSIG_HEADERS } from '@corvel/contract';
import { bodyBytesOf } from '../frame/encodings';
import { isRecord } from '../frame/reply';
import type { BindJournal, BindJournalStore } from './bind-journal';
import type { CommitCardSigner } from './commit-signer';
import { cardRefusal, F44_DEFAULT_CODE, F44Error } from './f44-error';
import { isActive, maskMac, type PcBindingSteps } from './pc-binding-steps';

export interface PcBound {
  cardId: string;
  /** The server's record. */
  cardPcBinding: Readonly<Record<string, unknown>>;
  reconcileState: 'consistent';
}

/** A request of the transaction that didn't succeed. `status` 0: it brought no answer to go by. */
interface Setback {
  code: string;
  status: number;
}

/** This computer's address on the card, and whether it was there before the transaction. */
interface LocalBinding {
  mac: Uint8Array;
  boundBefore: boolean;
}

/** One binding of this computer: first on the card, then on the server, and undone where the server won't have it. */
export class BindTransaction {
  private readonly journal: BindJournal;

  constructor(
    private readonly steps: PcBindingSteps,
    private readonly journals: BindJournalStore,
    private readonly commitCardSig: CommitCardSigner,
    private readonly cardId: string,
  ) {
    const { frame } = steps;
    // Taken before the card is touched; `commit` later passes this same id to the signer.
    const { accountDeviceId } = frame.requireSession();
    const createdAt = frame.nowMs();
    this.journal = {
      txnId: randomUUID(),
      cardId,
      accountDeviceId,
      kind: 'bind-current',
      state: 'pre-bind',
      createdAt,
    };
  }

  async run(): Promise<PcBound> {
    const local = await this.bindOnCard();
    const prepared = await this.prepare();
    // A `code` field is what marks a setback, so a successful result must not have one.
    if ('code' in prepared) return this.settle(prepared, local);
    // The binding id has to be stored before the commit is sent. If the commit's answer is lost,
    // `resumeBindReconcile` looks for this id on the server; without it, it would undo a binding
    // that the server holds.
    this.record({ state: 'prepared', ...prepared });
    const committed = await this.commit(prepared, local.mac);
    if ('code' in committed) return this.settle(committed, local);
    // Recorded before the answer is parsed: if the record is missing from it, the error leaves a
    // journal that says the server has the binding, and the address stays on the card.
    this.record({ state: 'server-registered' });
    return this.finished(parseCommitBinding(committed));
  }

  private record(progress: Partial<BindJournal>): void {
    // Each entry carries the fields of the earlier ones, so 'rollback-required' still holds the
    // address and, once prepared, the binding id.
    this.journals.put(Object.assign(this.journal, progress));
  }

  private finished(cardPcBinding: PcBound['cardPcBinding']): PcBound {
    this.journals.clear(this.cardId);
    return { cardId: this.cardId, cardPcBinding, reconcileState: 'consistent' };
  }

  /** For a failure that leaves nothing to settle later. */
  private closedWith(error: F44Error): F44Error {
    this.journals.clear(this.cardId);
    return error;
  }

  private async bindOnCard(): Promise<LocalBinding> {
    // Comes before the card command, so that a card which never answers still leaves a trace to
    // settle.
    this.record({ state: 'pre-bind' });
    const answer = await this.steps.card.bindCurrentMac();
    // MAC_HAS_BIND is no failure: the address was on the card already, and the binding can go on
    // to the server.
    if (!answer.ok && answer.code !== 'MAC_HAS_BIND')
      throw this.closedWith(cardRefusal('bindCurrentMac', answer.code));
    const local = await this.steps.currentLocalMac();
    if (!local) {
      throw this.closedWith(
        new F44Error('F44_MAC_READ_FAILED', 0, 'currentMacIndexOneBased invalid after bind'),
      );
    }
    this.record({
      state: 'local-bind-done',
      pcMacSealed: local.mac,
      currentMacIndexOneBased: local.indexOneBased,
    });
    // Other refusals have thrown above, so a false `ok` can only mean MAC_HAS_BIND here.
    return { mac: local.mac, boundBefore: !answer.ok };
  }

  private prepare() {
    const { frame } = this.steps;
    const request = { method: 'POST', path: '/pc-bindings/prepare', body: { cardId: this.cardId } };
    // The reply is read inside `attempt`, so a 200 without an id or nonce becomes a setback with
    // status 200 and is rolled back.
    return attempt(frame.call('pc-binding-bootstrap-prepare', request), (answer) => {
      const reply = frame.read(answer, F44_DEFAULT_CODE);
      return { cardPcBindingId: reply.text('cardPcBindingId'), bindingNonce: reply.text('bindingNonce') };
    });
  }

  private async commit(prepared: { cardPcBindingId: string; bindingNonce: string }, pcMac: Uint8Array) {
    const { frame, card } = this.steps;
    const { cardId, accountDeviceId } = this.journal;
    // Sealing and signing happen outside `attempt`: when either throws, nothing has been committed
    // and the journal stays at 'prepared'.
    const encryptedPcMacForMain = await card.sealPcMacForMain({
      cardPcBindingId: prepared.cardPcBindingId,
      pcMac,
    });
    const signed = { ...prepared, encryptedPcMacForMain };
    // The masked address and the label reach the signer only as part of `bodyBytes`, not as fields
    // of their own.
    const body = { ...signed, pcMacMasked: maskMac(pcMac), deviceLabel: 'this-pc' };
    const target = { method: 'POST', path: '/pc-bindings/commit' };
    const toSign = { ...target, ...signed, bodyBytes: bodyBytesOf(body), cardId, accountDeviceId };
    const { header, extraHeaders } = await this.commitCardSig(toSign);
    const headers = { [XCARDSIG_HEADERS.cardSig]: header, ...extraHeaders };
    return attempt(frame.call('pc-binding-bootstrap-commit', { ...target, headers, body }), (answer) => {
      if (answer.status !== 200) throw frame.refusal(answer, F44_DEFAULT_CODE);
      return answer;
    });
  }

  private settle(setback: Setback, local: LocalBinding): Promise<PcBound> {
    return setback.code === 'F44_ALREADY_BOUND'
      ? this.reconcileAlreadyBound(local)
      : this.rollbackBind(setback, local);
  }

  private async rollbackBind({ code, status }: Setback, { mac, boundBefore }: LocalBinding): Promise<never> {
    this.record({ state: 'rollback-required' });
    // An address that was there before this transaction is left alone. A truthy result means the
    // card still holds the address, so the journal stays open for a later cleanup.
    if (!boundBefore && (await this.steps.forgetMac(mac))) {
      this.record({ state: 'cleanup-required' });
      throw new F44Error(F44_DEFAULT_CODE, status, 'binding-local-quarantine');
    }
    // The request's own code survives only with a status from 1 to 499: a 422 keeps it, while 0
    // and 503 give the default code.
    throw this.closedWith(new F44Error(status === 0 || status >= 500 ? F44_DEFAULT_CODE : code, status));
  }

  /** The server knows this computer already, so the card keeps it too. */
  private async reconcileAlreadyBound({ mac }: LocalBinding): Promise<PcBound> {
    const { steps, cardId } = this;
    // Noted before the lookups, so an interruption during them doesn't make a later settlement
    // remove the address.
    this.record({ state: 'server-registered' });
    const joined = await steps.serverBindingOf(cardId, mac).catch(() => null);
    // Without a match by address, a sole active row is accepted. None or several leave the record
    // unresolved; the address then still stays on the card.
    const [row, another] = joined
      ? [joined]
      : (await steps.fetchServerBindings(cardId).catch(() => [])).filter(isActive);
    if (row && !another) return this.finished(row);
    throw this.closedWith(
      new F44Error('F44_ALREADY_BOUND', 0, 'pc already bound server-side (record unresolved)'),
    );
  }
}

async function attempt<Result>(
  call: Promise<TransportAnswer>,
  read: (answer: TransportAnswer) => Result,
): Promise<Result | Setback> {
  // Stays 0 when the call itself rejects, and keeps the answer's status when only reading it
  // fails.
  let status = 0;
  try {
    const answer = await call;
    status = answer.status;
    return read(answer);
  } catch (error) {
    return { code: error instanceof F44Error ? error.code : F44_DEFAULT_CODE, status };
  }
}

function parseCommitBinding({ status, body }: TransportAnswer): PcBound['cardPcBinding'] {
  const { cardPcBinding, cardBinding } = recordOf(body);
  const binding = cardPcBinding ?? cardBinding;
  if (!isRecord(binding)) {
    throw new F44Error('F44_BIND_COMMIT_MALFORMED', status, 'commit response missing binding record');
  }
  // Text such as '1970-01-01T00:00:01Z' becomes 1000, in milliseconds; a `boundAt` of another type
  // is passed on as it is.
  return typeof binding.boundAt === 'string' ? { ...binding, boundAt: Date.parse(binding.boundAt) } : binding;
}
