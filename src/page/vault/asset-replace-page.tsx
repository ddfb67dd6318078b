/*
 * Leads the user through replacing an asset's content: choose a source, compare old and new,
 * confirm, follow the progress and see the result. The picked file is represented by a token,
 * which held takes in and which must be released before another source is chosen. Both picking and
 * replacing report failures to refuse, so that one function decides whether to leave, to check or
 * to show a result. Each function that waits looks at held again before it touches the stage,
 * because the page may have closed.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useState } from 'react';
import type { PickedVaultSource, VaultReplaceFailure, VaultSourcePickFailure } from '#shared/vault';
import { sameFormat } from '#shared/vault-format';
import {
  ASSET_SOURCE_KEYS,
  FileFacts,
  FlowForm,
  FlowPage,
  FlowResult,
  type FlowView,
  FlowWait,
} from '../files';
import {
  Alert,
  Button,
  ProgressBar,
  type SourceChoice,
  SourceChooser,
  type SourceChooserTexts,
} from '../kit';
import { formatBytes } from '../lib/format-bytes';
import { useHeldToken } from '../lib/use-held-token';
import { openSpace, pickSource, UNCHECKED, UNKNOWN, withProgress } from './requests';
import type { ReplaceTarget } from './routes';
import { VAULT_FIGURE } from './vault-status';
import './vault.css';

/**
 * The data sits with the stage that uses it: the picked file exists only in confirm, and the
 * percentage only while replacing. Leaving a stage therefore drops its data, and replace has to
 * receive the file as an argument.
 */
type AssetReplaceStage =
  | { kind: 'source' | 'checking' | 'opening-space' | 'mismatch' | 'done' }
  | { kind: 'confirm'; picked: PickedVaultSource }
  | { kind: 'replacing'; percent: number }
  | { kind: 'failed'; text?: TextKey }
  | { kind: 'unknown'; checking: boolean };

const REPLACE_SOURCE_TEXTS: SourceChooserTexts = {
  localTitle: 'assets.replace.source.local',
  localDesc: 'assets.import.source.local.desc',
  spaceTitle: 'assets.replace.source.space',
  spaceOpenDesc: 'assets.import.source.space.desc',
  spaceClosedDesc: 'assets.import.source.space.closed',
  note: 'assets.replace.source.note',
};

/**
 * Partial, because some reasons have no text of their own. For space-not-open the lookup gives
 * undefined, and the failed stage then falls back to its general description.
 */
const REPLACE_FAILURE_KEYS: Partial<Record<VaultReplaceFailure | VaultSourcePickFailure, TextKey>> = {
  'source-changed': 'assets.import.changed',
  'source-unreadable': 'assets.import.unreadable',
  'source-uncertain': 'assets.import.uncertain',
  'too-large': 'assets.replace.too-large',
  'disk-full': 'assets.replace.disk-full',
  'disk-space': 'assets.storage.disk-space',
  'space-unknown': 'assets.storage.space-unknown',
  network: 'assets.replace.network',
};

const REPLACE_VIEWS = {
  done: { title: 'assets.replace.done.title', desc: 'assets.replace.done.desc', tone: 'success' },
  mismatch: { title: 'assets.replace.failed.title', desc: 'assets.replace.mismatch', tone: 'warning' },
  failed: { title: 'assets.replace.failed.title', desc: 'assets.replace.failed.desc', tone: 'error' },
  unknown: { title: 'assets.replace.unknown.title', desc: 'assets.replace.unknown.desc', tone: 'warning' },
} satisfies Record<string, FlowView>;

export interface AssetReplacePageProps {
  asset: ReplaceTarget;
  onBack: () => void;
  onSaveAsNew: (folderId: string | null) => void;
}

/** Gives an asset the content of a file of the same format. An unknown outcome is checked, never tried again. */
export function AssetReplacePage({ asset, onBack, onSaveAsNew }: AssetReplacePageProps) {
  const space = useAtomValue(useRuntime().atoms.get('space.status'));
  const held = useHeldToken(cvlClient.vault.releaseSource);
  const [stage, setStage] = useState<AssetReplaceStage>({ kind: 'source' });

  // Releases before showing the choice, so an abandoned file isn't held while the user looks for
  // another.
  function toSource() {
    held.release();
    setStage({ kind: 'source' });
  }

  function refuse(reason: VaultReplaceFailure | VaultSourcePickFailure) {
    if (reason === 'not-ready' || reason === 'not-found') return onBack();
    // An earlier replacement is still unsettled, so this is no failure. It goes to the unknown
    // stage, where the user can ask how it ended, and the token isn't released on this path.
    if (reason === 'pending-check') return setStage({ kind: 'unknown', checking: false });
    // From here on the picked file is of no more use, whether its format was wrong or the work
    // failed, and trying again begins with a new pick.
    held.release();
    setStage(
      reason === 'format-mismatch'
        ? { kind: 'mismatch' }
        : { kind: 'failed', text: REPLACE_FAILURE_KEYS[reason] },
    );
  }

  async function choose(choice: SourceChoice) {
    // This choice needs the space opened before a file can be picked from it. Any answer other
    // than open, null included, ends as space-not-open.
    if (choice === 'space-open') {
      setStage({ kind: 'opening-space' });
      const opened = await openSpace();
      // Opening can take a while. If the page has closed by then, going on would start a pick that
      // nobody is waiting for.
      if (!held.isOpen()) return;
      if (opened?.kind !== 'open') return refuse('space-not-open');
    }
    setStage({ kind: 'checking' });
    // Both space choices pick from the space; the difference between them was settled above.
    const answer = await held.pick(() => pickSource(choice === 'local' ? 'local' : 'space'));
    // Null leaves nothing to act on and no stage to set, unlike cancelled, which returns to the
    // source choice.
    if (answer === null) return;
    // The format is compared before the confirm stage, so a file of another format can't be
    // submitted. It goes through refuse, which also releases its token.
    if (answer.state === 'cancelled') toSource();
    else if (answer.state === 'failed') refuse(answer.reason);
    else if (!sameFormat(asset.extension, answer.extension)) refuse('format-mismatch');
    else setStage({ kind: 'confirm', picked: answer });
  }

  async function replace({ token }: PickedVaultSource) {
    const onPercent = (percent: number) => setStage({ kind: 'replacing', percent });
    // Shows 0 percent at once, so the form is gone before the request starts and can't be
    // submitted twice.
    onPercent(0);
    // The catch is attached before the promise is handed on, so withProgress receives a result
    // even when the call rejects. That result is unknown, because the content may have been
    // replaced already.
    const work = cvlClient.vault.replacePicked({ token, assetId: asset.id }).catch(() => UNKNOWN);
    const result = await withProgress(token, work, { isOpen: held.isOpen, onPercent });
    // The progress helper gets isOpen as well, but the final result still needs its own check
    // before it sets a stage or leaves the page.
    if (!held.isOpen()) return;
    switch (result.state) {
      case 'completed':
        // Completed is the one outcome that calls forget. A failure releases the token through
        // refuse, and an unknown outcome does neither.
        held.forget();
        return setStage({ kind: 'done' });
      case 'unknown':
        return setStage({ kind: 'unknown', checking: false });
      // Interrupted work has no result card, so the page closes.
      case 'interrupted':
        return onBack();
      case 'failed':
        return refuse(result.reason);
    }
  }

  async function check() {
    setStage({ kind: 'unknown', checking: true });
    // Asks by asset id, not by token, so the question can also be put after a pending-check answer
    // that concerns an earlier replacement.
    const { state } = await cvlClient.vault.checkReplace({ assetId: asset.id }).catch(() => UNCHECKED);
    if (!held.isOpen()) return;
    if (state === 'not-found') onBack();
    else if (state === 'not-ready') setStage({ kind: 'unknown', checking: false });
    else setStage({ kind: state === 'replaced' ? 'done' : 'failed' });
  }

  // Disables leaving while content is being replaced, the space is opening or a check runs.
  // Picking a file isn't in the list, so that stage can be left.
  const busy =
    stage.kind === 'replacing' ||
    stage.kind === 'opening-space' ||
    (stage.kind === 'unknown' && stage.checking);
  const back = (
    <Button disabled={busy} onClick={onBack}>
      {lookup('assets.export.back')}
    </Button>
  );

  function content() {
    // Built once per render, so each card carries the current kind as its state along with the
    // same icon.
    const card = { state: stage.kind, icon: VAULT_FIGURE };
    switch (stage.kind) {
      case 'source':
        return (
          <SourceChooser
            space={space}
            texts={REPLACE_SOURCE_TEXTS}
            onChoose={choose}
            testIdPrefix="replace-source"
          />
        );
      case 'checking':
        return (
          <FlowWait
            {...card}
            title="assets.replace.checking"
            description={lookup('assets.replace.source.note')}
          />
        );
      case 'opening-space':
        return (
          <FlowWait
            {...card}
            title="space.state.opening.title"
            description={lookup('assets.replace.source.note')}
          />
        );
      case 'replacing':
        return (
          <FlowWait
            {...card}
            title="assets.replace.running"
            description={lookup('assets.import.progress', { percent: stage.percent })}
          >
            <div className="cvl-vault-progress">
              <ProgressBar percent={stage.percent} label={lookup('assets.replace.running')} />
            </div>
          </FlowWait>
        );
      case 'confirm':
        return (
          <FlowForm
            onSubmit={() => replace(stage.picked)}
            buttons={
              <>
                {back}
                <Button type="submit" variant="filled" data-testid="vault-replace-confirm">
                  {lookup('assets.replace.confirm')}
                </Button>
              </>
            }
          >
            <OldAndNew asset={asset} picked={stage.picked} />
            <Alert severity="warning">{lookup('assets.replace.consequence')}</Alert>
          </FlowForm>
        );
      // The token was released on the way here, so saving as new passes on just the folder of the
      // old asset, not the file. The user can also go back and pick a file of the right format.
      case 'mismatch':
        return (
          <FlowResult
            {...card}
            view={REPLACE_VIEWS.mismatch}
            action={{ label: 'assets.replace.save-as-new', onClick: () => onSaveAsNew(asset.folderId) }}
          >
            <Button variant="outline" onClick={toSource}>
              {lookup('assets.replace.repick')}
            </Button>
            {back}
          </FlowResult>
        );
      case 'done':
        return (
          <FlowResult
            {...card}
            view={REPLACE_VIEWS.done}
            action={{ label: 'assets.export.back', onClick: onBack }}
          />
        );
      case 'failed':
        // Replaces only the description, keeping the shared title and tone. A disk-full failure
        // shows its own text, and one without an entry shows the general one.
        return (
          <FlowResult
            {...card}
            view={{ ...REPLACE_VIEWS.failed, desc: stage.text ?? REPLACE_VIEWS.failed.desc }}
            action={{ label: 'assets.replace.repick', onClick: toSource }}
          >
            {back}
          </FlowResult>
        );
      case 'unknown':
        return (
          <FlowResult
            {...card}
            view={REPLACE_VIEWS.unknown}
            action={{ label: 'assets.replace.check', onClick: check, loading: stage.checking }}
          >
            {back}
          </FlowResult>
        );
    }
  }

  // From confirm, the page's back control returns to the source choice and releases the file,
  // while the button inside the form leaves the page. In the other stages both lead out.
  return (
    <FlowPage
      stage={stage.kind}
      title={lookup('assets.replace.title')}
      subtitle={stage.kind === 'source' ? lookup('assets.replace.source.subtitle') : []}
      back={{
        label: lookup('assets.import.back-page'),
        onClick: stage.kind === 'confirm' ? toSource : onBack,
        disabled: busy,
      }}
      data-testid="vault-replace-page"
    >
      {content()}
    </FlowPage>
  );
}

/**
 * Puts the asset beside the picked file, so the user can compare name, format and size before the
 * content is replaced. Only the picked file shows a source.
 */
function OldAndNew({ asset, picked }: { asset: ReplaceTarget; picked: PickedVaultSource }) {
  return (
    <div className="cvl-flow__pair">
      <section className="cvl-vault-group">
        <h2>{lookup('assets.replace.section.asset')}</h2>
        <FileFacts
          nameLabel={lookup('assets.import.name')}
          name={asset.name}
          extension={asset.extension}
          size={formatBytes(asset.size)}
        />
      </section>
      <section className="cvl-vault-group">
        <h2>{lookup('assets.replace.section.file')}</h2>
        <FileFacts
          name={picked.fileName}
          extension={picked.extension}
          size={formatBytes(picked.size)}
          source={lookup(ASSET_SOURCE_KEYS[picked.source])}
        />
      </section>
    </div>
  );
}
