/*
 * Feeds `OverlayCoordination` with sources, dialogs and health, and compares what its snapshots
 * return with what it hands to `publish`. Setting a source only records it: the tests call
 * `publish` or take a first snapshot to have the state worked out. Each test starts with a new
 * instance and an empty `sent`, so sequence numbers and revisions begin anew.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { OverlayCoordination } from './overlay-coordination';
import type { OverlaySource } from './sources';

/**
 * The input kinds expected to stay allowed while overlays are up.
 */
const FIVE = ['pointer', 'keyboard', 'focus', 'submit', 'dismiss'];

describe('OverlayCoordination', () => {
  let sent: { topic: string; payload: unknown; coalesceKey: string | undefined }[];
  let overlays: OverlayCoordination;

  beforeEach(() => {
    sent = [];
    overlays = new OverlayCoordination({
      // Keeps the key even when it is undefined, so that a test can tell messages that may be
      // coalesced from those without a key.
      publish: (topic, payload, options) => sent.push({ topic, payload, coalesceKey: options?.coalesceKey }),
      runtimeId: 'bus',
      authorityEpoch: 1,
      channelGeneration: 1,
    });
  });

  // The order of the arguments is the order of arrival. Nothing is published here.
  function raise(...sources: OverlaySource[]): void {
    for (const source of sources) overlays.setSource(source, true);
  }

  it('answers the first snapshot with a pass of its own, control before diagnostics', () => {
    // Nobody has published yet, so this call has to run the first pass: `projectionSeq` and
    // `controlRevision` are 1, while `acceptedSeq` is still 0 without any source.
    const control = overlays.snapshot();
    expect(control).toEqual({
      projection: {
        channelGeneration: 1,
        authorityEpoch: 1,
        acceptedSeq: 0,
        projectionSeq: 1,
        controlRevision: 1,
        stack: [],
      },
      normalized: [],
      safeExit: [
        { capability: 'safe-navigation', availability: 'available' },
        { capability: 'diagnostics', availability: 'available' },
        { capability: 'graceful-exit', availability: 'available' },
      ],
      shield: {
        displayableCapabilities: ['safe-navigation', 'diagnostics', 'graceful-exit'],
        localKillAllowed: false,
        message: 'status-unconfirmed',
      },
      osModal: null,
    });
    const diagnostics = {
      controlRevision: 1,
      rankTrace: [],
      dispositions: [],
      focusOwnerIncidentId: null,
      focusConsistent: true,
    };
    expect(overlays.diagnosticsSnapshot()).toEqual(diagnostics);
    // Exactly two messages, although both snapshots were read: reading the diagnostics sends
    // nothing more. Only the diagnostics carry a coalesce key; the control message has none.
    expect(sent).toEqual([
      { topic: 'overlay.control', payload: control, coalesceKey: undefined },
      { topic: 'overlay.diagnostics', payload: diagnostics, coalesceKey: 'overlay.diagnostics' },
    ]);
  });

  // Arrival changes only the shield's disposition: 'preempted' if it was there first,
  // 'blocked-manual' if it came second. Order, ordinals and focus owner must be the same in both
  // cases.
  it.each<[OverlaySource[], string]>([
    [['loading-shield', 'preflight-blocked'], 'preempted'],
    [['preflight-blocked', 'loading-shield'], 'blocked-manual'],
  ])('gives %j the same stack, whichever arrives first', (arrivals, loadingShield) => {
    raise(...arrivals);
    const { projection, normalized } = overlays.publish();
    const focusOwner = { overlayId: 'overlay:preflight-blocked' };
    expect(projection.stack).toEqual([
      expect.objectContaining({
        id: 'overlay:preflight-blocked',
        perResourceOrdinal: [{ resource: 'ui.focus', ordinal: 0 }],
        presentationPolicy: expect.objectContaining({ presentationSeverity: 'fatal' }),
        focusOwner,
      }),
      expect.objectContaining({
        id: 'overlay:loading-shield',
        perResourceOrdinal: [{ resource: 'ui.focus', ordinal: 1 }],
        presentationPolicy: expect.objectContaining({ presentationSeverity: 'info' }),
        focusOwner,
      }),
    ]);
    // Both overlays hold the same resource, which gives one normalized entry, not two.
    expect(normalized).toEqual([
      { resource: 'ui.focus', effectiveAllowed: FIVE, blockingMode: 'visual-only' },
    ]);
    const { dispositions, focusConsistent } = overlays.diagnosticsSnapshot();
    expect(dispositions).toContainEqual({
      incidentId: 'overlay:loading-shield',
      disposition: loadingShield,
    });
    expect(focusConsistent).toBe(true);
  });

  it('keeps to itself what a layer lets through', () => {
    raise('loading-shield');
    // Compares the full list of keys, in order, so a field added to a layer fails here until it is
    // listed on purpose.
    expect(Object.keys(overlays.publish().projection.stack[0]!)).toEqual([
      'id',
      'perResourceOrdinal',
      'presentationPolicy',
      'barrierHolder',
      'surfaceTemplateRef',
      'contentRef',
      'focusOwner',
      'inputPolicy',
      'overlayDecisionRevision',
      'controlRevision',
    ]);
  });

  it('numbers the overlays that stay anew when an earlier one leaves', () => {
    raise('preflight-blocked', 'loading-shield');
    overlays.setSource('preflight-blocked', false);
    const { projection, normalized } = overlays.publish();
    // Two raises and one withdrawal leave `acceptedSeq` at 2.
    expect(projection.acceptedSeq).toBe(2);
    expect(normalized[0]!.blockingMode).toBe('none');
    // The shield was raised second and keeps `acceptedSeq` 1, but its ordinal is now 0, where it
    // was 1 beneath the other overlay.
    expect(overlays.diagnosticsSnapshot().rankTrace).toEqual([
      {
        overlayId: 'overlay:loading-shield',
        severity: 'info',
        consequenceRank: 10,
        acceptedSeq: 1,
        ordinal: 0,
      },
    ]);
  });

  it('fails for an unknown source until that is withdrawn, and answers the last good state meanwhile', () => {
    const last = overlays.snapshot();
    // 'toString' is a name that every plain object inherits, so a bare lookup by key would find
    // something for it. It must still count as unknown.
    overlays.setSource('toString' as OverlaySource, true);
    expect(() => overlays.publish()).toThrow('未覆盖 DomainFact variant=toString');
    // `toBe` asks for the very same object: the failed pass has neither replaced nor rebuilt the
    // last state.
    expect(overlays.snapshot()).toBe(last);
    overlays.setSource('toString' as OverlaySource, false);
    // Withdrawing the source is enough to recover; no new instance is needed.
    expect(overlays.publish().projection.stack).toEqual([]);
  });

  it('shows a native dialog and the health of the exits with the next pass', () => {
    // Refused when the first argument is false, even with the second one true.
    expect(overlays.requestOsModal(false, true)).toMatchObject({ ok: false });
    const admitted = overlays.requestOsModal(true, true);
    expect(admitted).toEqual({
      ok: true,
      lease: {
        osModalId: expect.stringMatching(/^os-modal-[0-9a-z]+$/),
        resource: 'ui.focus',
        state: 'admitted',
        revocationProfile: {
          programmaticallyClosable: true,
          closeMethodRef: 'dev-controlled-source/close',
        },
        authorityEpoch: 1,
      },
    });
    overlays.setBrokerHealth({
      mainAlive: true,
      overlayBrokerHealthy: false,
      controlLaneSaturated: false,
    });
    // Neither the request nor the change of health sends anything by itself; both show up in the
    // next `publish`.
    expect(sent).toEqual([]);
    const { osModal, safeExit } = overlays.publish();
    expect(osModal).toEqual(admitted);
    // With the main process alive but the broker unhealthy, the first exit is no longer
    // 'available' but still reachable.
    expect(safeExit[0]!.availability).toBe('main-routed-only');
  });

  it('publishes a continuation at once and only then', () => {
    const projection = {
      continuation: { kind: 'eligible-resume', continuityProof: 'proof-x' },
      runtimeRecoverable: true,
      rawKind: 'eligible-resume',
    };
    // The input has just the continuation; `runtimeRecoverable` and `rawKind` are added on the way
    // to the projection.
    overlays.setContinuation({ kind: 'eligible-resume', continuityProof: 'proof-x' });
    expect(overlays.continuationSnapshot()).toEqual(projection);
    // One message without a call to `publish`, and none from reading the snapshot. It has no
    // coalesce key.
    expect(sent).toEqual([{ topic: 'overlay.continuation', payload: projection, coalesceKey: undefined }]);
  });
});
