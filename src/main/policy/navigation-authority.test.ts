/*
 * Checks what the navigation authority publishes and answers, the single use of gate capabilities,
 * and the start-up checks on the module and policy lists. The authority under test reads its facts
 * from the reassignable `inputs` and writes its projections to `published`, so a test can change
 * the card between calls and count what was sent. The revision numbers expected below follow from
 * one rule: each capture of facts takes the next number, whether it is published or not.
 */
import { INITIAL_CARD_PRESENCE_VIEW } from '@corvel/shell-contract/card-presence';
import { beforeEach, describe, expect, it } from 'vitest';
import { assertModuleGovernancePartition, GOVERNED_MODULE_IDS } from '#shared/modules';
import type { VerdictProjection } from '#shared/navigation';
import type { PolicyInputs } from './facts';
import { createGateCapabilityPort } from './gate-capability';
import { NavigationAuthority } from './navigation-authority';
import { assertPoliciesComplete, POLICIES, validatePolicyCoverage } from './policies';

describe('NavigationAuthority', () => {
  let inputs: PolicyInputs;
  let published: VerdictProjection[];
  let authority: NavigationAuthority;

  beforeEach(() => {
    inputs = {
      presence: INITIAL_CARD_PRESENCE_VIEW,
      preflight: { blocked: false },
      session: { effectiveValid: true, continuityKnown: true },
    };
    published = [];
    authority = new NavigationAuthority({
      // A function over the variable, so reassigning `inputs` in a test reaches the next capture.
      inputs: () => inputs,
      publish: (_topic, payload) => published.push(payload),
    });
  });

  it('publishes the first projection when it is asked for', () => {
    // Builds an expected row. The memo key joins its parts, so the vault row has
    // `v1::client.vault::hb4d44fc5::my-assets|asset=::rev=1`, where the last number is the
    // snapshot revision.
    const governed = (moduleId: string, policyId: string, policyVersion: string, to: string) => ({
      moduleId,
      policyId,
      policyVersion,
      memoKey: `v1::${policyId}::${policyVersion}::${to}::rev=1`,
      kind: 'reachable',
    });
    expect(authority.snapshotPayload()).toEqual({
      snapshotRevision: 1,
      verdicts: [
        governed('workspace', 'client.workspace', 'hbfc57913', 'workspace|path='),
        governed('vault', 'client.vault', 'hb4d44fc5', 'my-assets|asset='),
        governed('settings', 'client.settings', 'h45f48e37', 'settings|section='),
        { moduleId: 'overview', kind: 'ungoverned' },
        { moduleId: 'messaging', kind: 'ungoverned' },
        { moduleId: 'cloud', kind: 'ungoverned' },
        { moduleId: 'tasks', kind: 'ungoverned' },
      ],
      facts: {
        'snapshot:facts:ready': true,
        'card:presence:connection': 'disconnected',
        'card:presence:state': 'none',
        'card:presence:faulted': false,
        'card:presence:locked': false,
        'card:preflight:blocked': false,
      },
      evalMs: expect.any(Number),
    });
    // The second call returns the stored projection, so nothing more is published.
    authority.snapshotPayload();
    expect(published).toHaveLength(1);
  });

  it('accepts the published revision again and again, each time on facts of its own', () => {
    authority.snapshotPayload();
    const accepted = { ok: true, moduleId: 'vault', kind: 'reachable' };
    // The projection took revision 1 and the two requests take 2 and 3. Revision 1 stays valid
    // because neither request publishes.
    expect(authority.request('vault', 1)).toEqual({ ...accepted, snapshotRevision: 2 });
    expect(authority.request('vault', 1)).toEqual({ ...accepted, snapshotRevision: 3 });
    expect(published).toHaveLength(1);
  });

  // The string `'1'` stands beside 0 to show that the comparison is strict: it isn't converted to
  // the published 1.
  it.each([0, '1' as unknown as number])('answers revision %j with a new projection', (revision) => {
    authority.snapshotPayload();
    expect(authority.request('vault', revision)).toEqual({
      ok: false,
      moduleId: 'vault',
      kind: 'revision-mismatch',
      snapshotRevision: 3,
    });
    // Revision 2 is absent because the refused request took it for its own capture before the new
    // projection took 3.
    expect(published.map(({ snapshotRevision }) => snapshotRevision)).toEqual([1, 3]);
  });

  it('blocks what the preflight blocks, at once for requests and with the next projection for the rail', () => {
    authority.snapshotPayload();
    inputs = { ...inputs, preflight: { blocked: true, reasonCode: 'r' } };
    const reason = 'reachability.block.preflight-blocked';
    expect(authority.request('settings', 1)).toMatchObject({ ok: false, kind: 'blocked', reason });
    // The request saw the new preflight, yet the page still holds the projection from before it.
    expect(published).toHaveLength(1);
    const { verdicts } = authority.recomputeAndPublish();
    // Governed modules come first in the projection, in the order of their list.
    expect(verdicts.slice(0, 3)).toEqual(
      GOVERNED_MODULE_IDS.map((moduleId) => expect.objectContaining({ moduleId, kind: 'blocked', reason })),
    );
  });

  it.each([
    ['cloud', { ok: true, kind: 'ungoverned' }],
    ['toString', { ok: false, kind: 'unmapped' }],
    [undefined as unknown as string, { ok: false, kind: 'unmapped' }],
  ])('answers %s without looking at the card', (moduleId, expected) => {
    // Revision 99 isn't compared with anything, and the 0 in the answer shows that no facts were
    // captured.
    expect(authority.request(moduleId, 99)).toEqual({ ...expected, moduleId, snapshotRevision: 0 });
  });
});

it('lets a gate capability be used once', () => {
  const gates = createGateCapabilityPort();
  expect(gates.mint()).toEqual({ nonce: 'gate-1-1', issuedMonotonic: 1, ttl: 60_000 });
  expect([gates.consume('gate-1-1'), gates.consume('gate-1-1')]).toEqual([true, false]);
});

describe('start-up checks', () => {
  it('pass with the shipped lists', () => {
    assertModuleGovernancePartition();
    assertPoliciesComplete();
  });

  // In turn: an id in both lists, ids in neither, and an id outside the full list.
  it.each([
    [['a', 'b'], ['a'], ['a'], '[modules] 模块同时出现在 governed 与 ungoverned: a'],
    [['a', 'b', 'c'], ['a'], [], '[modules] 模块未归类（既不受 policy 治理也未登记为 ungoverned）: b, c'],
    [['a'], ['a'], ['x'], '[modules] 归类中出现 ALL_MODULE_IDS 之外的模块: x'],
  ])('all %j, governed %j, ungoverned %j', (all, governed, ungoverned, message) =>
    expect(() => assertModuleGovernancePartition({ all, governed, ungoverned })).toThrow(message),
  );

  // Coverage is checked in both directions, so each case adds one id to one side only.
  it('name a governed module without a policy, and a policy without its module', () => {
    const declared = Object.keys(POLICIES);
    expect(() => validatePolicyCoverage(declared, [...GOVERNED_MODULE_IDS, 'cloud'])).toThrow(
      '[policy] 受治理模块缺 ReachabilityPolicy: cloud（shared/modules 声明受治理，但 policies 未定义）',
    );
    expect(() => validatePolicyCoverage([...declared, 'tasks'], GOVERNED_MODULE_IDS)).toThrow(
      '[policy] policies 定义了非受治理模块的 policy: tasks（须同步 shared/modules）',
    );
  });
});
