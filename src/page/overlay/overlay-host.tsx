/*
 * Draws the overlay stack kept in the `overlay.coordination` atom, one layer for each surface, or
 * a single alert when the projection is judged stale. `OverlayHost` works out one blocking mode
 * for the whole stack and hands it to the layers. Each layer derives its depth, modality and focus
 * mark from its surface, writes them out as attributes, and leaves the content to
 * `OverlaySurface`. Nothing here changes the order or the atom.
 */
import { lookup } from '@corvel/i18n';
import type { BlockingMode } from '@corvel/overlay-core';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import { useId } from 'react';
import { OVERLAY_RESOURCE } from '#shared/modules';
import type { OverlayControlPayload, OverlaySurfaceWire } from '#shared/overlay';
import './overlay-host.css';
import { overlayStaleness } from './overlay-staleness';
import { OverlaySurface } from './overlay-surface';

/**
 * The z-index of ordinal 0. Deeper layers count down from it, so ordinal 1 gets 999.
 */
const TOP_LAYER = 1000;

/** Draws the overlays exactly as the main process has ordered them. */
export function OverlayHost() {
  const control = useAtomValue(useRuntime().atoms.get('overlay.coordination'));
  const { projection, normalized } = control;
  const staleness = overlayStaleness(projection, {
    // The page has nothing of its own to expect: what was sent last counts.
    expectedGeneration: projection.channelGeneration,
    expectedAuthorityEpoch: projection.authorityEpoch,
    leaseValid: true,
    nowMonotonic: 0,
    lastHeartbeatMonotonic: 0,
    heartbeatTimeout: 1,
  });
  // The mode belongs to the resource, not to a surface, so all layers share it. If no entry names
  // the resource, background input counts as blocked rather than let through.
  const blockingMode =
    normalized.find(({ resource }) => resource === OVERLAY_RESOURCE)?.blockingMode ??
    'background-input-blocked';

  return (
    <div className="overlay-host" data-testid="overlay-host">
      {cvlClientDev.devPanel && <SafetyExitPlane control={control} />}
      {staleness.stale ? (
        <div role="alert" data-testid="overlay-stale" data-stale-reason={staleness.reason}>
          <p>{lookup('common.restricted')}</p>
        </div>
      ) : (
        projection.stack.map((surface) => (
          <OverlayLayer key={surface.id} surface={surface} blockingMode={blockingMode} />
        ))
      )}
    </div>
  );
}

/**
 * Place follows from the ordinal a surface carries, not from its position in the stack, so the
 * array may come in any order without changing which layer lies on top.
 */
function OverlayLayer({
  surface,
  blockingMode,
}: {
  surface: OverlaySurfaceWire;
  blockingMode: BlockingMode;
}) {
  // The dialog is labelled by its own element, which needs an id that is unique among all the
  // layers drawn.
  const surfaceId = useId();
  const { id, perResourceOrdinal, focusOwner, inputPolicy, presentationPolicy, barrierHolder } = surface;
  // Only the first entry counts. A surface without one gets 0 and is therefore treated as the top.
  const ordinal = perResourceOrdinal[0]?.ordinal ?? 0;
  const isTop = ordinal === 0;
  // The owner need not be an overlay, so the key is checked before its value is compared.
  const isFocusOwner = 'overlayId' in focusOwner && focusOwner.overlayId === id;
  return (
    <div
      className="overlay-layer"
      data-testid={`overlay-layer-${id}`}
      style={{ zIndex: TOP_LAYER - ordinal }}
      data-ordinal={ordinal}
      data-blocking={blockingMode}
      data-inert={inputPolicy.nonTopInert && !isTop}
      data-focus-owner={isFocusOwner}
    >
      <div
        className="overlay-surface"
        role="dialog"
        // Its few words are its name.
        id={surfaceId}
        aria-labelledby={surfaceId}
        aria-modal={isTop && inputPolicy.focusTrap}
        data-overlay-kind={presentationPolicy.overlayKind}
        data-presentation-severity={presentationPolicy.presentationSeverity}
        data-template-id={surface.surfaceTemplateRef.templateId}
        data-barrier-holder={`${barrierHolder.incidentId}@${barrierHolder.incidentRevision}`}
        data-focus-trap={inputPolicy.focusTrap}
        data-non-top-inert={inputPolicy.nonTopInert}
        data-esc-to-safe-exit={inputPolicy.escToSafeExit}
      >
        <OverlaySurface surface={surface} />
      </div>
    </div>
  );
}

/**
 * Writes each exit as capability=availability. An empty list joins to an empty string, which is
 * replaced by `(none)` so that the line still reads as complete.
 */
function SafetyExitPlane({ control: { safeExit, shield } }: { control: OverlayControlPayload }) {
  const exits = safeExit.map(({ capability, availability }) => `${capability}=${availability}`).join(' · ');
  return (
    <div className="overlay-safety-exit" data-testid="safety-exit-plane">
      {`safe-exit: ${exits || '(none)'} · shield=${shield.message} · localKill=${shield.localKillAllowed}`}
    </div>
  );
}
