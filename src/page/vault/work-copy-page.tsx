/*
 * Leads the user through making a work copy, with one `stage` value that decides what is drawn. On
 * entry the drive is opened if it is closed, then a target is picked, the name confirmed and the
 * copy created. The token from the pick is what creating, checking and revealing refer to, so it
 * travels inside the stages that need it. Refusals from the pick and from the creation meet in
 * `refuse`, which picks the stage to show or leaves the page.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useRuntime } from '@corvel/page-runtime/react';
import { useRef, useState } from 'react';
import type { SpaceStatus } from '#shared/space';
import type { VaultWorkPick } from '#shared/vault';
import {
  DetailField,
  DetailFields,
  FieldError,
  FileNameField,
  FlowForm,
  FlowPage,
  FlowResult,
  type FlowView,
  FlowWait,
  nameErrorKey,
} from '../files';
import { Alert, Button, SPACE_STATE_TEXTS, spaceStatusToView, Verbatim, WorkspaceModuleIcon } from '../kit';
import { useEntry } from '../lib/use-entry';
import { useHeldToken } from '../lib/use-held-token';
import type { CopyPageProps } from './asset-export-page';
import { openSpace, UNCHECKED, UNKNOWN } from './requests';

type Picked = Extract<VaultWorkPick, { state: 'picked' }>;

/**
 * `picked` is part of the stages that still use its token. The typed name is kept outside, so it
 * survives the way from 'confirm' through 'creating' and back with an error.
 */
type WorkCopyStage =
  | { kind: 'checking' | 'opening-space' | 'creating' | 'outside' | 'failed' }
  | { kind: 'space-blocked'; space: SpaceStatus }
  | { kind: 'confirm'; picked: Picked; error?: TextKey }
  | { kind: 'done'; picked: Picked }
  | { kind: 'unknown'; picked: Picked; checking: boolean };

const WAIT_TITLES = {
  checking: 'assets.work.checking',
  'opening-space': 'space.state.opening.title',
  creating: 'assets.work.creating',
} as const;

const WORK_COPY_VIEWS = {
  done: { title: 'assets.work.done.title', desc: 'assets.work.done.desc', tone: 'success' },
  outside: { title: 'assets.work.failed.title', desc: 'assets.work.outside', tone: 'warning' },
  failed: { title: 'assets.work.failed.title', desc: 'assets.work.failed.desc', tone: 'error' },
  unknown: { title: 'assets.work.unknown.title', desc: 'assets.work.unknown.desc', tone: 'warning' },
} satisfies Record<string, FlowView>;

const SPACE_REFUSALS = ['space-not-open', 'uncertain', 'space-unavailable'];

const FIGURE = <WorkspaceModuleIcon size={56} />;

/** Puts a copy to work on onto the encrypted drive, which it opens if need be. */
export function WorkCopyPage({ assetId, assetName, onBack }: CopyPageProps) {
  const spaceAtom = useRuntime().atoms.get('space.status');
  const held = useHeldToken(cvlClient.vault.releaseWork);
  const [stage, setStage] = useState<WorkCopyStage>({ kind: 'checking' });
  const [name, setName] = useState('');
  const nameField = useRef<HTMLInputElement>(null);

  // Just 'not-open' leads to an attempt to open the drive; another status that isn't 'open' is
  // shown as blocked straight away. Where `openSpace` gives no status, the atom is read again,
  // since it may have changed during the wait.
  useEntry(async () => {
    let space = spaceAtom.get();
    if (space.kind === 'not-open') {
      setStage({ kind: 'opening-space' });
      space = (await openSpace()) ?? spaceAtom.get();
      if (!held.isOpen()) return;
    }
    if (space.kind === 'open') await pick();
    else setStage({ kind: 'space-blocked', space });
  });

  // 'not-ready' and 'not-found' leave the page, as there is nothing here to go on with. The status
  // is read afresh: 'uncertain' with a drive that isn't open shows the drive's state, but with an
  // open one it becomes 'failed'.
  function refuse(reason: string) {
    if (reason === 'not-ready' || reason === 'not-found') return onBack();
    const space = spaceAtom.get();
    // The texts of an open drive would tell the refusal as good news.
    if (SPACE_REFUSALS.includes(reason) && space.kind !== 'open') setStage({ kind: 'space-blocked', space });
    else setStage({ kind: reason === 'outside-space' ? 'outside' : 'failed' });
  }

  // Runs on entry and again for each new choice of target. A call that rejects is turned into the
  // reason 'unreadable', which `refuse` shows as 'failed'. Cancelling leaves the page, also when
  // picking again, and a new pick replaces the typed name with its own base name.
  async function pick() {
    setStage({ kind: 'checking' });
    const answer = await held.pick(() =>
      cvlClient.vault
        .pickWorkTarget({ assetId })
        .catch((): VaultWorkPick => ({ state: 'failed', reason: 'unreadable' })),
    );
    if (answer === null) return;
    if (answer.state === 'cancelled') return onBack();
    if (answer.state === 'failed') return refuse(answer.reason);
    setName(answer.baseName);
    setStage({ kind: 'confirm', picked: answer });
  }

  async function create(picked: Picked) {
    // A name of nothing but spaces stops here without a call, and the form stays open with the
    // error. Trimming is just for this test; the name is sent as typed.
    if (name.trim() === '')
      return setStage({ kind: 'confirm', picked, error: 'assets.import.name-required' });
    setStage({ kind: 'creating' });
    const result = await cvlClient.vault.createWorkCopy({ token: picked.token, name }).catch(() => UNKNOWN);
    // The wait may have outlasted the held token, and then the result is dropped without touching
    // the stage.
    if (!held.isOpen()) return;
    if (result.state === 'completed') return setStage({ kind: 'done', picked });
    if (result.state === 'unknown') return setStage({ kind: 'unknown', picked, checking: false });
    // Errors that the user can mend by another name go back to the form with the same pick. A
    // reason without such a text goes on to `refuse`.
    const error = result.reason === 'target-exists' ? 'assets.work.conflict' : nameErrorKey(result.reason);
    if (error) setStage({ kind: 'confirm', picked, error });
    else refuse(result.reason);
  }

  // Asks about the same token and doesn't create anything again. 'completed' ends in 'done' and
  // 'absent' in 'failed', where a new pick is offered. With another answer the outcome stays
  // unknown, and `checking` goes back to false so that the user can ask once more.
  async function check(picked: Picked) {
    setStage({ kind: 'unknown', picked, checking: true });
    const { state } = await cvlClient.vault.checkWorkCopy({ token: picked.token }).catch(() => UNCHECKED);
    if (state === 'completed') setStage({ kind: 'done', picked });
    else setStage(state === 'absent' ? { kind: 'failed' } : { kind: 'unknown', picked, checking: false });
  }

  function selectName() {
    nameField.current?.focus({ preventScroll: true });
    nameField.current?.select();
  }

  // Locks the ways back while the drive opens, the copy is made or its outcome is checked. The
  // 'checking' stage isn't among them, so the user can still leave during the pick.
  const busy =
    stage.kind === 'creating' ||
    stage.kind === 'opening-space' ||
    (stage.kind === 'unknown' && stage.checking);
  const back = (
    <Button disabled={busy} onClick={onBack} data-testid="vault-work-back">
      {lookup('assets.detail.back')}
    </Button>
  );

  // An unknown outcome offers a check and not a new pick, because the copy may already be there.
  // 'outside' and 'failed' fall through to picking again.
  function nextStep() {
    if (stage.kind === 'done') {
      const reveal = () => cvlClient.vault.revealWorkCopy({ token: stage.picked.token }).catch(() => false);
      return { label: 'assets.export.reveal', onClick: reveal } as const;
    }
    if (stage.kind === 'unknown') {
      return {
        label: 'assets.work.check',
        onClick: () => check(stage.picked),
        loading: stage.checking,
      } as const;
    }
    return { label: 'assets.export.repick', onClick: pick } as const;
  }

  // A name that is already taken can be solved in two ways, so that error alone adds a button to
  // change the name and one to pick another target.
  function confirmation(picked: Picked, error?: TextKey) {
    const buttons = (
      <>
        {back}
        {error === 'assets.work.conflict' && (
          <>
            <Button variant="outline" onClick={selectName}>
              {lookup('assets.work.rename')}
            </Button>
            <Button variant="outline" onClick={pick}>
              {lookup('assets.export.repick')}
            </Button>
          </>
        )}
        <Button type="submit" variant="filled">
          {lookup('assets.work.create')}
        </Button>
      </>
    );
    return (
      <FlowForm onSubmit={() => create(picked)} buttons={buttons}>
        <DetailFields>
          <DetailField label={lookup('assets.import.name')} value={<Verbatim>{assetName}</Verbatim>} />
          <DetailField
            label={lookup('assets.work.field.location')}
            value={<Verbatim>{picked.location}</Verbatim>}
          />
        </DetailFields>
        <FileNameField
          ref={nameField}
          label={lookup('assets.work.field.name')}
          extension={picked.extension}
          value={name}
          error={error !== undefined}
          helperText={error && <FieldError text={error} />}
          onChange={({ target }) => {
            setName(target.value);
            // Typing clears the error by setting the stage without it, which also takes away the
            // two extra buttons.
            if (error) setStage({ kind: 'confirm', picked });
          }}
        />
        <Alert role="note">{lookup('assets.work.explain')}</Alert>
      </FlowForm>
    );
  }

  function content() {
    switch (stage.kind) {
      case 'checking':
      case 'opening-space':
      case 'creating':
        return (
          <FlowWait
            state={stage.kind}
            title={WAIT_TITLES[stage.kind]}
            description={lookup('assets.work.explain')}
            icon={FIGURE}
          />
        );
      // `tone` comes after the spread texts, so the result is drawn as a warning whichever state
      // the drive is in. Back is the one action offered.
      case 'space-blocked':
        return (
          <FlowResult
            state={stage.kind}
            view={{ ...SPACE_STATE_TEXTS[spaceStatusToView(stage.space).state], tone: 'warning' }}
            icon={FIGURE}
            action={{ label: 'assets.detail.back', onClick: onBack }}
          />
        );
      case 'confirm':
        return confirmation(stage.picked, stage.error);
      // 'done', 'outside', 'failed' and 'unknown' are left, the same four that have an entry in
      // `WORK_COPY_VIEWS`. A new stage needs an entry there or a case of its own.
      default:
        return (
          <FlowResult state={stage.kind} view={WORK_COPY_VIEWS[stage.kind]} icon={FIGURE} action={nextStep()}>
            {back}
          </FlowResult>
        );
    }
  }

  return (
    <FlowPage
      stage={stage.kind}
      title={lookup('assets.work.action')}
      back={{ label: lookup('assets.detail.back'), onClick: onBack, disabled: busy }}
      data-testid="vault-work-page"
    >
      {content()}
    </FlowPage>
  );
}
