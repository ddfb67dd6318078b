/*
 * Leads the user through saving a copy of an asset: pick a target, confirm it, write it, and see
 * the result. The stage holds everything a step needs, so the picked target travels with it from
 * confirm to done or unknown. The token in that target identifies the export in every later call,
 * and useHeldToken is given the function that releases it. Failures from picking and from writing
 * both pass through refuse, which decides between leaving the page and showing a result.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import type { VaultExportPick } from '#shared/vault';
import { DetailField, DetailFields, FlowForm, FlowPage, FlowResult, type FlowView, FlowWait } from '../files';
import { Alert, Button, Verbatim } from '../kit';
import { useEntry } from '../lib/use-entry';
import { useHeldToken } from '../lib/use-held-token';
import { UNCHECKED, UNKNOWN } from './requests';
import { VAULT_FIGURE } from './vault-status';

type Picked = Extract<VaultExportPick, { state: 'picked' }>;

/**
 * The picked target is part of the stages that still need its token or names, so the type checker
 * rejects a reveal or a check without one.
 */
type AssetExportStage =
  | { kind: 'checking' | 'exporting' | 'conflict' | 'in-space' | 'failed' }
  | { kind: 'confirm' | 'done'; picked: Picked }
  | { kind: 'unknown'; picked: Picked; checking: boolean };

/**
 * Its keys are the kinds that reach the default branch of content. Using satisfies keeps them
 * exact, so a new result stage without a view fails to type-check.
 */
const EXPORT_VIEWS = {
  done: { title: 'assets.export.done.title', desc: 'assets.export.done.desc', tone: 'success' },
  conflict: { title: 'assets.export.failed.title', desc: 'assets.export.conflict', tone: 'warning' },
  'in-space': { title: 'assets.export.failed.title', desc: 'assets.export.in-space', tone: 'warning' },
  failed: { title: 'assets.export.failed.title', desc: 'assets.export.failed.desc', tone: 'error' },
  unknown: { title: 'assets.export.unknown.title', desc: 'assets.export.unknown.desc', tone: 'warning' },
} satisfies Record<string, FlowView>;

export interface CopyPageProps {
  assetId: string;
  assetName: string;
  onBack: () => void;
}

/** Saves a decrypted copy outside the encrypted drive. An unknown outcome is checked, never tried again. */
export function AssetExportPage({ assetId, assetName, onBack }: CopyPageProps) {
  const held = useHeldToken(cvlClient.vault.releaseExport);
  const [stage, setStage] = useState<AssetExportStage>({ kind: 'checking' });
  useEntry(pick);

  function refuse(reason: string) {
    // There is nothing left to show for an asset that is missing or not ready, so the page closes.
    // An existing target and a target in the space get their own texts, and any other reason ends
    // as failed.
    if (reason === 'not-ready' || reason === 'not-found') onBack();
    else if (reason === 'target-exists') setStage({ kind: 'conflict' });
    else setStage({ kind: reason === 'in-space' ? reason : 'failed' });
  }

  async function pick() {
    setStage({ kind: 'checking' });
    // A rejected call is turned into an ordinary failed answer, so it takes the same way through
    // refuse as one that was reported and ends at the failed stage.
    const answer = await held.pick(() =>
      cvlClient.vault
        .pickExport({ assetId })
        .catch((): VaultExportPick => ({ state: 'failed', reason: 'unreadable' })),
    );
    // A null answer means there is no pick to act on here, so the stage is left alone. It differs
    // from cancelled, which goes back.
    if (answer === null) return;
    if (answer.state === 'cancelled') onBack();
    else if (answer.state === 'picked') setStage({ kind: 'confirm', picked: answer });
    else refuse(answer.reason);
  }

  async function run(picked: Picked) {
    setStage({ kind: 'exporting' });
    const result = await cvlClient.vault.exportPicked({ token: picked.token }).catch(() => UNKNOWN);
    // The write may outlast the page. Without this check, a late refusal could call onBack after
    // the user has moved on.
    if (!held.isOpen()) return;
    // Unknown keeps the picked target, because the check that follows needs its token. Writing
    // again instead could meet the file that the first attempt left.
    if (result.state === 'completed') setStage({ kind: 'done', picked });
    else if (result.state === 'unknown') setStage({ kind: 'unknown', picked, checking: false });
    else refuse(result.reason);
  }

  async function check(picked: Picked) {
    setStage({ kind: 'unknown', picked, checking: true });
    const { state } = await cvlClient.vault.checkExport({ token: picked.token }).catch(() => UNCHECKED);
    // Absent proves that no copy was made, so it becomes a failure and the user may pick again.
    // Any other answer returns to unknown with checking off, which frees the button for another
    // try.
    if (state === 'completed') setStage({ kind: 'done', picked });
    else setStage(state === 'absent' ? { kind: 'failed' } : { kind: 'unknown', picked, checking: false });
  }

  // Locks both back buttons while a write or a check runs. The checking stage isn't included, so
  // the user can leave while a target is being picked.
  const busy = stage.kind === 'exporting' || (stage.kind === 'unknown' && stage.checking);
  const back = (
    <Button disabled={busy} onClick={onBack} data-testid="vault-export-back">
      {lookup('assets.export.back')}
    </Button>
  );

  function nextStep() {
    if (stage.kind === 'done') {
      // A failed reveal becomes false, so the click leaves no unhandled rejection. The copy exists
      // already, and the stage stays done.
      const reveal = () => cvlClient.vault.revealExport({ token: stage.picked.token }).catch(() => false);
      return { label: 'assets.export.reveal', onClick: reveal } as const;
    }
    if (stage.kind === 'unknown') {
      return {
        label: 'assets.export.check',
        onClick: () => check(stage.picked),
        loading: stage.checking,
      } as const;
    }
    // Conflict, in-space and failed all start over with pick, which asks for a new target. They
    // differ only in the label, since a conflict calls for another name.
    return {
      label: stage.kind === 'conflict' ? 'assets.export.rename' : 'assets.export.repick',
      onClick: pick,
    } as const;
  }

  function content() {
    switch (stage.kind) {
      case 'checking':
      case 'exporting':
        return (
          <FlowWait
            state={stage.kind}
            icon={VAULT_FIGURE}
            title={stage.kind === 'checking' ? 'assets.export.checking' : 'assets.export.running'}
            description={lookup('assets.export.done.desc')}
          />
        );
      case 'confirm':
        return (
          <FlowForm
            onSubmit={() => run(stage.picked)}
            buttons={
              <>
                {back}
                <Button type="submit" variant="filled" data-testid="vault-export-confirm">
                  {lookup('assets.export.confirm')}
                </Button>
              </>
            }
          >
            <DetailFields>
              <DetailField label={lookup('assets.import.name')} value={<Verbatim>{assetName}</Verbatim>} />
              <DetailField
                label={lookup('assets.import.field.file')}
                value={<Verbatim>{stage.picked.fileName}</Verbatim>}
              />
              <DetailField
                label={lookup('assets.export.field.location')}
                value={<Verbatim>{stage.picked.location}</Verbatim>}
              />
            </DetailFields>
            <Alert severity="warning">{lookup('assets.export.boundary')}</Alert>
          </FlowForm>
        );
      // Done, conflict, in-space, failed and unknown share one card. The kind selects the view,
      // and nextStep supplies the main button.
      default:
        return (
          <FlowResult
            state={stage.kind}
            view={EXPORT_VIEWS[stage.kind]}
            icon={VAULT_FIGURE}
            action={nextStep()}
          >
            {back}
          </FlowResult>
        );
    }
  }

  return (
    <FlowPage
      stage={stage.kind}
      title={lookup('assets.export.title')}
      back={{ label: lookup('assets.export.back'), onClick: onBack, disabled: busy }}
      data-testid="vault-export-page"
    >
      {content()}
    </FlowPage>
  );
}
