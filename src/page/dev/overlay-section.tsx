/*
 * Shows a dev view of overlay arbitration, read from three atoms. The control payload feeds the
 * stack figures, the interaction table, the os-modal text and the exits; the diagnostics feed the
 * rank table and the focus dispositions; the continuation line reads its own atom. Control and
 * diagnostics carry separate revisions, so the two are compared before the tables and a mismatch
 * is spelled out. Nothing here writes to an atom.
 */
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { OverlayControlPayload, OverlayDiagnostics } from '#shared/overlay';
import { PanelTable } from './panel-table';

/** How the overlays were ordered, and by what rights. */
export function OverlaySection() {
  const { atoms } = useRuntime();
  const control = useAtomValue(atoms.get('overlay.coordination'));
  // The rank trace is copied before it is sorted below, because sort works in place and would
  // otherwise reorder the array that the atom holds.
  const diagnostics = useAtomValue(atoms.get('overlay.diagnostics'));
  const { projection, normalized, projectionError, safeExit, shield } = control;
  // An empty safeExit joins to an empty string, which the exit paragraph replaces with (none). Two
  // entries read like a=x · b=y.
  const exits = safeExit.map(({ capability, availability }) => `${capability}=${availability}`).join(' · ');
  return (
    <>
      <h3>overlay 仲裁</h3>
      <p>
        {`stack=${projection.stack.length} · controlRevision=`}
        <span data-testid="overlay-control-revision">{projection.controlRevision}</span>
        {` · projectionSeq=${projection.projectionSeq} · epoch=${projection.authorityEpoch} · chGen=${projection.channelGeneration}`}
        {projectionError && (
          <span data-testid="overlay-projection-error">{` · projectGrants 失败：${projectionError}`}</span>
        )}
      </p>
      <DiagnosticsAge diagnostics={diagnostics.controlRevision} control={projection.controlRevision} />
      <PanelTable
        testId="panel-overlay-rank"
        columns={['ordinal', 'overlayId', 'severity', 'consequenceRank', 'acceptedSeq']}
        empty="（无 overlay）"
        rows={[...diagnostics.rankTrace]
          .sort((a, b) => a.ordinal - b.ordinal)
          .map(({ ordinal, overlayId, severity, consequenceRank, acceptedSeq }) => ({
            key: overlayId,
            cells: [
              ordinal === 0 ? '0 (最上层)' : ordinal,
              overlayId,
              severity,
              consequenceRank,
              acceptedSeq,
            ],
            marks: { 'data-testid': `rank-${overlayId}`, 'data-ordinal': ordinal },
          }))}
      />
      <PanelTable
        testId="panel-overlay-interaction"
        columns={['resource', 'blockingMode', 'effectiveAllowed']}
        empty="（无）"
        rows={normalized.map(({ resource, blockingMode, effectiveAllowed }) => ({
          key: resource,
          cells: [resource, blockingMode, effectiveAllowed.join(', ') || '(deny-all)'],
          marks: { 'data-testid': `interaction-${resource}` },
        }))}
      />
      <p data-testid="panel-os-modal">{`os-modal：${osModalText(control.osModal)}`}</p>
      <p data-testid="panel-safe-exit">
        {`safeExit：${exits || '(none)'} · shield=${shield.message} · localKillAllowed=${shield.localKillAllowed}（恒为 false）`}
      </p>
      <Dispositions diagnostics={diagnostics} />
      <ContinuationLine />
    </>
  );
}

/**
 * Strict equality decides between the two texts: revisions 5 and 5 show the sync mark, while 4 and
 * 5 show the warning with both numbers in it.
 */
function DiagnosticsAge({ diagnostics, control }: { diagnostics: number; control: number }) {
  return (
    <p>
      diagRevision=<span data-testid="diag-revision">{diagnostics}</span>
      {diagnostics === control ? (
        <span data-testid="diag-sync"> · 与 control 同步 ✓</span>
      ) : (
        <span data-testid="diag-lag">
          {` · ⚠ 诊断滞后于 control（${diagnostics} ≠ ${control}）—— 下表可能不是当前态`}
        </span>
      )}
    </p>
  );
}

/**
 * The order of the tests matters: null means no request was made, a result that isn't ok has a
 * reason to show, and the lease is read only after both of these are ruled out.
 */
function osModalText(osModal: OverlayControlPayload['osModal']): string {
  if (osModal === null) return '（未请求）';
  if (!osModal.ok) return `✗ 拒入 · ${osModal.reason}`;
  const { state, revocationProfile } = osModal.lease;
  // A lease without a state still gives a full line, with a question mark in place of the state.
  return `✓ lease 授予 · state=${state ?? '?'} · closable=${revocationProfile.programmaticallyClosable}`;
}

function Dispositions({ diagnostics }: { diagnostics: OverlayDiagnostics }) {
  const { dispositions, focusOwnerIncidentId, focusConsistent } = diagnostics;
  // With no dispositions the whole paragraph is dropped, the focus-consistent mark included, so a
  // test must not look for that mark until an overlay has been handled.
  if (dispositions.length === 0) return null;
  const list = dispositions.map(({ incidentId, disposition }) => `${incidentId}(${disposition})`).join(' · ');
  return (
    <p data-testid="panel-overlay-dispositions">
      {`atomicAdmit 处置：${list} · 焦点持有者=${focusOwnerIncidentId ?? '(none)'} · 与栈顶一致=`}
      <span data-testid="focus-consistent">{String(focusConsistent)}</span>
      （未持有焦点的 overlay 仍在屏上，但为 inert）
    </p>
  );
}

/**
 * Subscribes to the continuation by itself, so OverlaySection needn't read that atom or pass
 * anything down.
 */
function ContinuationLine() {
  const { rawKind, continuation, runtimeRecoverable } = useAtomValue(
    useRuntime().atoms.get('interrupt.continuation'),
  );
  return (
    <p data-testid="panel-continuation">
      {`rawKind=${rawKind} → 判定=${continuation.kind} · runtimeRecoverable=${runtimeRecoverable}（不构成任何执行许可）`}
    </p>
  );
}
