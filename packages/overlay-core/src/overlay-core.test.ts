/*
 * Checks the rules by which overlays are ranked, share input and may be left, through the
 * package's plain functions and without any mock. Each test builds its input inline, calls a
 * function once or twice and compares the whole result or the one field that matters. The tables
 * hold one case per row, with the expected outcome in the last column. No state passes between
 * tests.
 */
import { describe, expect, it } from 'vitest';
import { type OverlayGrant, ordinalOf, projectGrants } from './grants';
import { ALL_ACTION_KINDS, type BlockingMode, normalizeInteractionPolicy } from './interaction';
import { admitOsModal } from './os-modal';
import { isRegisteredTemplate } from './presentation';
import { resolveSafeExit } from './safe-exit';

/**
 * `change` is spread last and so wins over the defaults. Two grants made with no change tie in
 * everything but `overlayId`.
 */
function grant(overlayId: string, change: Partial<OverlayGrant> = {}): OverlayGrant {
  return {
    overlayId,
    sponsorIncidentRevision: 1,
    resource: 'ui.focus',
    severity: 'info',
    consequenceRank: 10,
    authorityEpoch: 1,
    acceptedSeq: 1,
    policyVersion: 1,
    ...change,
  };
}

describe('grants', () => {
  it('puts the strongest on top, whatever the order of the list', () => {
    const grants = [grant('weak'), grant('strong', { severity: 'fatal', acceptedSeq: 2 })];
    for (const list of [grants, [...grants].reverse()]) {
      expect(ordinalOf(list, 'strong', 'ui.focus')).toBe(0);
      expect(ordinalOf(list, 'weak', 'ui.focus')).toBe(1);
    }
    // The overlay holds a grant, but not for this resource, and that counts as absent.
    expect(ordinalOf(grants, 'strong', 'card.session')).toBe(-1);
  });

  it('never orders grants of two epochs together', () => {
    // `staleResource` names the resource of the grant from epoch 2, since epoch 1 is the one asked
    // for.
    expect(projectGrants([grant('a'), grant('b', { authorityEpoch: 2, resource: 'x' })], 1)).toEqual({
      ok: false,
      reason: 'mixed-epoch',
      staleResource: 'x',
    });
    // Ordinals start again at 0 for each resource: `a` is alone on x, while `b` and `c` share
    // ui.focus as 0 and 1.
    expect(projectGrants([grant('a', { resource: 'x' }), grant('b'), grant('c')], 1)).toEqual({
      ok: true,
      perResource: [
        { resource: 'x', ordinal: 0 },
        { resource: 'ui.focus', ordinal: 0 },
        { resource: 'ui.focus', ordinal: 1 },
      ],
    });
  });
});

describe('what layers let through together', () => {
  const five = ['pointer', 'keyboard', 'focus', 'submit', 'dismiss'];
  it.each<[string, { allow: readonly string[]; deny?: readonly string[] }[], string[], BlockingMode]>([
    [
      'a blocking and an open layer',
      [{ allow: five, deny: ['background-interact', 'navigate'] }, { allow: ALL_ACTION_KINDS }],
      five,
      'visual-only',
    ],
    ['an open layer alone', [{ allow: ALL_ACTION_KINDS }], [...ALL_ACTION_KINDS], 'none'],
    ['focus and dismissal', [{ allow: ['focus', 'dismiss'] }], ['focus', 'dismiss'], 'scope-input'],
    ['nothing in common', [{ allow: ['focus'] }, { allow: ['submit'] }], [], 'background-input-blocked'],
    [
      'words that are no action',
      [{ allow: ['submit', 'shout', 'submit'], deny: ['whisper'] }],
      ['submit'],
      'visual-only',
    ],
  ])('%s', (_case, layers, effectiveAllowed, blockingMode) => {
    // All layers claim the same resource, so they must come out as one entry: what one layer
    // leaves out, another can't bring back.
    const perResource = layers.map(({ allow, deny = [] }) => ({
      resource: 'ui.focus',
      allowedActionKinds: allow,
      deniedActionKinds: deny,
      scopeRef: null,
    }));
    // The repeated exit must come back once.
    expect(normalizeInteractionPolicy({ perResource, safeExitCapabilities: ['a', 'a'] })).toEqual({
      perResource: [{ resource: 'ui.focus', effectiveAllowed, blockingMode }],
      preservedSafeExit: ['a'],
    });
  });
});

// A dead main process decides alone, even with a healthy broker. With main alive, a sick broker or
// a full lane is enough to lose the direct way.
it.each([
  [false, true, false, 'unavailable'],
  [true, false, false, 'main-routed-only'],
  [true, true, true, 'main-routed-only'],
  [true, true, false, 'available'],
] as const)(
  'main alive %s, broker healthy %s, lane saturated %s: %s',
  (mainAlive, overlayBrokerHealthy, controlLaneSaturated, expected) =>
    expect(resolveSafeExit('diagnostics', { mainAlive, overlayBrokerHealthy, controlLaneSaturated })).toBe(
      expected,
    ),
);

it.each([
  ['closable in a fatal flow', true, 'close', true, true],
  ['not closable outside one', false, '', false, true],
  ['not closable in a fatal flow', false, 'close', true, false],
  ['closable without a way to close', true, '', false, false],
])('a native dialog %s', (_case, programmaticallyClosable, closeMethodRef, fatal, admitted) => {
  // An empty `closeMethodRef` means no way to close, which refuses a dialog that calls itself
  // closable even outside a fatal flow.
  const profile = { programmaticallyClosable, closeMethodRef };
  expect(admitOsModal('m', 'ui.focus', profile, 1, fatal).ok).toBe(admitted);
});

it('knows five templates and no inherited name', () => {
  expect(isRegisteredTemplate({ templateId: 'orphan-barrier' })).toBe(true);
  // Every plain object inherits `toString`, so a lookup with `in` would wrongly find it.
  expect(isRegisteredTemplate({ templateId: 'toString' })).toBe(false);
});
