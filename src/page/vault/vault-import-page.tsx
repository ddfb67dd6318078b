/*
 * Leads one file through an import: choosing a source, confirming name and place, running the
 * import and telling its outcome. A single `stage` decides what is drawn, while the draft, the
 * disk room, the folders and the labels live beside it and so outlast a change of stage. Picking a
 * file yields a token, held by `held`, which the room check and the import both send; it is
 * released when the user goes back to the source and forgotten once the import has succeeded.
 * Answers that arrive after the page has closed, or for a token no longer held, are dropped.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type {
  AssetWire,
  FolderOption,
  ImportSpaceCheck,
  PickedVaultSource,
  VaultImportFailure,
  VaultImportResult,
  VaultSourcePickFailure,
} from '#shared/vault';
import { FALLBACK_CATEGORY_ID } from '#shared/vault-presets';
import { FlowPage, FlowResult, type FlowResultProps, type FlowView, FlowWait, nameErrorKey } from '../files';
import { Button, type SourceChoice, SourceChooser, type SourceChooserTexts, useSnackbar } from '../kit';
import { useEntry } from '../lib/use-entry';
import { useHeldToken } from '../lib/use-held-token';
import {
  NO_LABELS,
  NOT_READY,
  openSpace,
  pickSource,
  readLabels,
  UNCHECKED,
  UNKNOWN,
  withProgress,
} from './requests';
import { type ImportDraft, VaultImportForm } from './vault-import-form';
import { VAULT_FIGURE } from './vault-status';

/**
 * Each stage carries just what its view needs. `picked` travels from confirm to importing and
 * back, so a mended refusal needs no second pick, and `opId` is what an unknown outcome is checked
 * by.
 */
type VaultImportStage =
  | { kind: 'source' | 'checking' | 'opening-space' | 'interrupted' }
  | { kind: 'confirm'; picked: PickedVaultSource }
  | { kind: 'importing'; picked: PickedVaultSource; percent: number }
  | { kind: 'done'; assetId: string }
  | { kind: 'failed'; desc?: TextKey }
  | { kind: 'unknown'; opId: string; checking: boolean };

const IMPORT_SOURCE_TEXTS: SourceChooserTexts = {
  localTitle: 'assets.import.source.local',
  localDesc: 'assets.import.source.local.desc',
  spaceTitle: 'assets.import.source.space',
  spaceOpenDesc: 'assets.import.source.space.desc',
  spaceClosedDesc: 'assets.import.source.space.closed',
  note: 'assets.import.source.note',
};

/**
 * Partial on purpose: a reason without an entry, such as 'io-failed', gives undefined, and
 * `result` then falls back to the general text of a failure.
 */
const IMPORT_FAILURE_KEYS: Partial<Record<VaultImportFailure | VaultSourcePickFailure, TextKey>> = {
  'space-not-open': 'assets.import.space-unavailable',
  'source-unreadable': 'assets.import.unreadable',
  'source-uncertain': 'assets.import.uncertain',
  'source-changed': 'assets.import.changed',
  'token-expired': 'assets.import.changed',
  'too-large': 'assets.import.too-large',
  'disk-full': 'assets.import.disk-full',
  network: 'assets.import.network',
};

/**
 * `satisfies` checks the shape yet keeps the four literal keys, from which `result` takes the type
 * of its outcome.
 */
const IMPORT_RESULT_TEXTS = {
  done: { title: 'assets.import.done.title', desc: 'assets.import.done.desc', tone: 'success' },
  failed: { title: 'assets.import.failed.title', desc: 'assets.import.failed.desc', tone: 'error' },
  unknown: { title: 'assets.import.unknown.title', desc: 'assets.import.unknown.desc', tone: 'warning' },
  interrupted: {
    title: 'assets.import.interrupted.title',
    desc: 'assets.import.interrupted.desc',
    tone: 'warning',
  },
} satisfies Record<string, FlowView>;

/**
 * Spread into the draft wherever all three error marks must go at once: at the beginning, after a
 * new pick and at the start of an import.
 */
const NO_ERRORS = { nameError: null, conflict: false, folderGone: false } as const;

export interface VaultImportPageProps {
  /** Where the file goes unless the user chooses otherwise. */
  folderId: string | null;
  onExit: () => void;
  onDone: (folderId: string | null, assetId: string) => void;
}

/** Takes one file from this computer or from the encrypted drive into the vault. */
export function VaultImportPage({ folderId, onExit, onDone }: VaultImportPageProps) {
  const { atoms } = useRuntime();
  const space = useAtomValue(atoms.get('space.status'));
  const snackbar = useSnackbar();
  const [stage, setStage] = useState<VaultImportStage>({ kind: 'source' });
  const [draft, setDraft] = useState<ImportDraft>({
    name: '',
    folderId,
    categoryId: FALLBACK_CATEGORY_ID,
    tagIds: [],
    ...NO_ERRORS,
  });
  const [room, setRoom] = useState<ImportSpaceCheck | null>(null);
  const [folders, setFolders] = useState<readonly FolderOption[]>([]);
  const [labels, setLabels] = useState(NO_LABELS);
  // Merges into the latest draft rather than the one of this render, so a change made after an
  // await does not undo what was typed meanwhile.
  const change = (fields: Partial<ImportDraft>) => setDraft((last) => ({ ...last, ...fields }));

  // An import goes on without its page, and keeps its token: so this comes before the hook that gives tokens back.
  const importing = useRef(false);
  // Runs when the page unmounts. With an import under way it forgets the token, which keeps the
  // later cleanup from releasing a file still in use, and leaves a message because no page remains
  // to show the result. An effect event sees the current `held`, although that is declared further
  // down.
  const leave = useEffectEvent(() => {
    if (!importing.current) return;
    held.forget();
    // With the vault still ready the import may yet finish, so its outcome is called unknown; with
    // any other status it is called interrupted.
    const ready = atoms.get('vault.status').get().kind === 'ready';
    snackbar.show({
      severity: 'warning',
      message: lookup(ready ? 'assets.import.unknown.title' : 'assets.import.interrupted.title'),
    });
  });
  useEffect(() => () => leave(), []);
  const held = useHeldToken(cvlClient.vault.releaseSource);

  // The two reads are independent, and the form can be drawn before either is back: until then it
  // has no folders and NO_LABELS.
  useEntry(() => Promise.all([readFolders(), readLabels().then((read) => setLabels(read ?? NO_LABELS))]));

  async function readFolders() {
    // A refused or lost answer leaves the folders read earlier in place.
    const answer = await cvlClient.vault.folders().catch(() => NOT_READY);
    if (answer.ok) setFolders(answer.folders);
  }

  // Clears the old answer first, so neither its alert nor its block on the submit lingers while
  // the disk is asked. If another file was picked meanwhile, the token no longer matches and the
  // answer is thrown away.
  async function checkRoom(token: string) {
    setRoom(null);
    const answer = await cvlClient.vault.checkImportSpace({ token }).catch(() => UNKNOWN);
    if (held.holds(token)) setRoom(answer);
  }

  function toSource() {
    held.release();
    setStage({ kind: 'source' });
  }

  // After these two refusals the token is dropped without a request to release it. After the
  // others it stays held until the user picks again or leaves.
  function fail(reason: VaultImportFailure | VaultSourcePickFailure) {
    if (reason === 'source-changed' || reason === 'token-expired') held.forget();
    setStage({ kind: 'failed', desc: IMPORT_FAILURE_KEYS[reason] });
  }

  // Both a finished import and a later check that finds it completed end here.
  function succeed(asset: AssetWire) {
    held.forget();
    snackbar.show({ severity: 'success', message: lookup('assets.import.done.title') });
    setStage({ kind: 'done', assetId: asset.id });
  }

  // A closed drive is opened first, and the pick then goes on as for an open one. The user may
  // leave during either wait, so each is followed by a test before the stage is touched.
  async function choose(choice: SourceChoice) {
    if (choice === 'space-open') {
      setStage({ kind: 'opening-space' });
      const opened = await openSpace();
      if (!held.isOpen()) return;
      if (opened?.kind !== 'open') return fail('space-not-open');
    }
    setStage({ kind: 'checking' });
    const answer = await held.pick(() => pickSource(choice === 'local' ? 'local' : 'space'));
    if (answer === null) return;
    if (answer.state === 'cancelled') return toSource();
    if (answer.state === 'failed') return answer.reason === 'not-ready' ? onExit() : fail(answer.reason);
    // The folder is left out, so one chosen before a repick stays chosen. Tags are cleared, and
    // the category follows the new file or falls back to the default.
    change({
      name: answer.baseName,
      categoryId: answer.categoryId ?? FALLBACK_CATEGORY_ID,
      tagIds: [],
      ...NO_ERRORS,
    });
    // The form appears before the room is known, so the user can already edit while the disk is
    // asked.
    setStage({ kind: 'confirm', picked: answer });
    await checkRoom(answer.token);
  }

  /** Whether the refusal is one that the form can mend; it then shows there. */
  function markInForm(reason: VaultImportFailure): boolean {
    // Name errors and a conflict go to the name field, disk refusals to the room alert. The 0 free
    // bytes given with 'insufficient' are a filler: the alert reads that number just when the
    // state is ok.
    const nameError = nameErrorKey(reason);
    if (nameError) change({ nameError });
    else if (reason === 'name-conflict') change({ conflict: true });
    else if (reason === 'disk-space') setRoom({ state: 'insufficient', hostFreeBytes: 0 });
    else if (reason === 'space-unknown') setRoom(UNKNOWN);
    else if (reason === 'folder-not-found') {
      change({ folderGone: true });
      // Reads the folders again so that the list offered matches the vault; the error is shown
      // without waiting for it.
      void readFolders();
    } else return false;
    return true;
  }

  async function start(picked: PickedVaultSource) {
    const { name, categoryId, tagIds } = draft;
    // A ref changes at once, while `stage` changes with the next render. Two submits in quick
    // succession would both pass a test of the stage.
    if (importing.current) return;
    // Trimming serves the test alone: '  ' is refused here, but ' a ' is sent with its spaces.
    if (name.trim() === '') return change({ nameError: 'assets.import.name-required', conflict: false });
    change(NO_ERRORS);
    const onPercent = (percent: number) => setStage({ kind: 'importing', picked, percent });
    onPercent(0);
    // Set after the name check, whose early return would otherwise leave the page locked and make
    // `leave` report an import that never began.
    importing.current = true;
    const { token } = picked;
    // A rejected call becomes an interrupted result, so the switch below needs no catch. Empty
    // tags are left out of the request, since spreading `false` adds no field.
    const work = cvlClient.vault
      .importPicked({
        token,
        name,
        folderId: draft.folderId,
        categoryId,
        ...(tagIds.length > 0 && { tagIds }),
      })
      .catch((): VaultImportResult => ({ state: 'interrupted' }));
    const result = await withProgress(token, work, { isOpen: held.isOpen, onPercent });
    // Cleared before the test for a closed page, and so before a refused import can be submitted
    // again from the form.
    importing.current = false;
    if (!held.isOpen()) return;
    switch (result.state) {
      case 'completed':
        return succeed(result.asset);
      case 'interrupted':
        return setStage({ kind: 'interrupted' });
      case 'unknown':
        return setStage({ kind: 'unknown', opId: result.opId, checking: false });
      case 'failed':
        // The form returns with the same file and draft, and the token is still held for the next
        // try.
        return markInForm(result.reason) ? setStage({ kind: 'confirm', picked }) : fail(result.reason);
    }
  }

  // Asks about the operation by its id and sends no second import. Incomplete counts as failed,
  // with the general text; any answer other than that or completed is shown as interrupted.
  async function check(opId: string) {
    setStage({ kind: 'unknown', opId, checking: true });
    const answer = await cvlClient.vault.checkImport({ opId }).catch(() => UNCHECKED);
    if (!held.isOpen()) return;
    if (answer.state === 'completed') succeed(answer.asset);
    else setStage({ kind: answer.state === 'incomplete' ? 'failed' : 'interrupted' });
  }

  // One step back from the form is the choice of source, which gives the file back. From a
  // finished import it leads to the new asset in the folder it went to.
  function back() {
    if (stage.kind === 'confirm') toSource();
    else if (stage.kind === 'done') onDone(draft.folderId, stage.assetId);
    else onExit();
  }

  // `desc` replaces the general text when a more exact one is known. The extra way out is missing
  // for 'done', whose main action already leaves the page.
  function result(
    outcome: keyof typeof IMPORT_RESULT_TEXTS,
    action?: FlowResultProps['action'],
    desc?: TextKey,
  ) {
    const view = IMPORT_RESULT_TEXTS[outcome];
    return (
      <FlowResult
        state={`result-${outcome}`}
        view={{ ...view, desc: desc ?? view.desc }}
        icon={VAULT_FIGURE}
        action={action}
      >
        {outcome !== 'done' && <Button onClick={onExit}>{lookup('assets.import.back')}</Button>}
      </FlowResult>
    );
  }

  function content() {
    switch (stage.kind) {
      case 'source':
        return (
          <SourceChooser
            space={space}
            texts={IMPORT_SOURCE_TEXTS}
            onChoose={choose}
            testIdPrefix="import-source"
          />
        );
      case 'checking':
      case 'opening-space':
        return (
          <FlowWait
            state={stage.kind}
            icon={VAULT_FIGURE}
            title={stage.kind === 'checking' ? 'assets.import.checking' : 'space.state.opening.title'}
            description={lookup('assets.import.desc')}
          />
        );
      // Both stages share one branch, so the form stays mounted when the import begins or is
      // refused; `percent` alone tells it which of the two it is in.
      case 'confirm':
      case 'importing':
        return (
          <VaultImportForm
            picked={stage.picked}
            draft={draft}
            onChange={change}
            folders={folders}
            labels={labels}
            room={room}
            percent={stage.kind === 'importing' ? stage.percent : null}
            onRecheck={() => checkRoom(stage.picked.token)}
            onRepick={toSource}
            onSubmit={() => start(stage.picked)}
          />
        );
      case 'done':
        return result('done', { label: 'assets.import.back', onClick: back });
      case 'failed':
        return result('failed', { label: 'assets.import.repick', onClick: toSource }, stage.desc);
      case 'unknown':
        return result('unknown', {
          label: 'assets.import.check',
          onClick: () => check(stage.opId),
          loading: stage.checking,
        });
      case 'interrupted':
        return result('interrupted');
    }
  }

  const choosing = stage.kind === 'source';
  // Going back is disabled while an answer is awaited in these stages. An unknown outcome is not
  // among them, so the user may leave even during its check.
  const busy = stage.kind === 'checking' || stage.kind === 'opening-space' || stage.kind === 'importing';
  // `place` treats importing as confirm, matching the form that both stages share, while `stage`
  // still names the real one.
  return (
    <FlowPage
      stage={stage.kind}
      place={stage.kind === 'importing' ? 'confirm' : stage.kind}
      title={lookup(choosing ? 'assets.action.import' : 'assets.import.title')}
      subtitle={lookup(choosing ? 'assets.import.source.subtitle' : 'assets.import.desc')}
      back={{ label: lookup('assets.import.back-page'), onClick: back, disabled: busy }}
      actions={stage.kind === 'confirm' && <Button onClick={onExit}>{lookup('assets.import.cancel')}</Button>}
      data-testid="vault-import-page"
    >
      {content()}
    </FlowPage>
  );
}
