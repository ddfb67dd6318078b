/*
 * Checks the decisions of the package on small inputs made by hand: who gets a contested resource,
 * which waiting chains close into a cycle, how severities are derived and which continuation
 * records are accepted. The admission cases build on `incident`, so that each states only what
 * sets it apart. Ownership and dispositions are compared as plain objects, cycles and wounded
 * incidents as ordered lists.
 */
import { describe, expect, it } from 'vitest';
import { atomicAdmit, findCycles, type Incident } from './admission';
import { type Continuation, validateContinuation } from './continuation';
import { deriveSeverity, severityPolicyGaps } from './severity';

/**
 * By default an abortable claim on `ui.focus` of the lowest severity. Two of these tie in every
 * part of the rank, which the case of equal ranks relies on. `change` is spread last and so
 * overrides any default.
 */
function incident(incidentId: string, change: Partial<Incident> = {}): Incident {
  return {
    incidentId,
    severity: 'info',
    entityKind: 'overlay',
    operationClass: 'main-local-benign',
    requiredResources: ['ui.focus'],
    acceptedSeq: 1,
    authorityEpoch: 1,
    revision: 1,
    abortable: true,
    policyVersion: 1,
    consequenceRank: 10,
    ...change,
  };
}

describe('atomicAdmit', () => {
  // Each row gives a name, the incidents, then the expected ownership, dispositions and wounded
  // ids. In the last one, "weak" first holds both resources; "strong" outranks it by 300 to 100
  // but needs only `ui.focus`, so "weak" is preempted and still owns `server.channel`.
  it.each([
    [
      'the stronger first',
      [incident('strong', { severity: 'fatal', acceptedSeq: 1 }), incident('weak', { acceptedSeq: 2 })],
      { 'ui.focus': 'strong' },
      { strong: 'owner', weak: 'blocked-manual' },
      [],
    ],
    [
      'the stronger second',
      [incident('strong', { severity: 'fatal', acceptedSeq: 2 }), incident('weak', { acceptedSeq: 1 })],
      { 'ui.focus': 'strong' },
      { weak: 'preempted', strong: 'owner' },
      ['weak'],
    ],
    [
      'a holder that cannot be aborted',
      [incident('weak', { abortable: false }), incident('strong', { severity: 'fatal', acceptedSeq: 2 })],
      { 'ui.focus': 'weak' },
      { weak: 'owner', strong: 'blocked-manual' },
      [],
    ],
    [
      'equal ranks',
      [incident('first'), incident('second')],
      { 'ui.focus': 'first' },
      { first: 'owner', second: 'blocked-manual' },
      [],
    ],
    [
      'all or nothing',
      [
        incident('strong', { severity: 'fatal' }),
        incident('weak', { acceptedSeq: 2, requiredResources: ['ui.focus', 'card.session'] }),
      ],
      { 'ui.focus': 'strong' },
      { strong: 'owner', weak: 'blocked-manual' },
      [],
    ],
    [
      'a preempted holder keeps what nobody took',
      [
        incident('weak', { requiredResources: ['server.channel', 'ui.focus'] }),
        incident('strong', { severity: 'security', acceptedSeq: 2 }),
      ],
      { 'ui.focus': 'strong', 'server.channel': 'weak' },
      { weak: 'preempted', strong: 'owner' },
      ['weak'],
    ],
  ])('%s', (_case, incidents, ownership, disposition, wounded) => {
    const result = atomicAdmit(incidents);
    expect(Object.fromEntries(result.ownership)).toEqual(ownership);
    expect(Object.fromEntries(result.disposition)).toEqual(disposition);
    expect(result.wounded).toEqual(wounded);
    // In these cases a loser can wait for the winner, but the winner waits for nobody, so no chain
    // closes.
    expect(result.detectedCycles).toEqual([]);
  });

  it('refuses a resource that nobody registered', () => {
    // A single unregistered name makes the whole call throw; there is no partial result.
    expect(() => atomicAdmit([incident('a', { requiredResources: ['printer'] })])).toThrow(
      '[interrupt-core] unregistered resource (fail-closed): printer',
    );
  });
});

it('finds the cycle behind a waiting chain, once', () => {
  // The walk from a enters the cycle at b without being part of it. The later starts, b and c,
  // were already covered by that walk and must not report the cycle again.
  const waitsFor = new Map([
    ['a', 'b'],
    ['b', 'c'],
    ['c', 'b'],
  ]);
  expect(findCycles(waitsFor)).toEqual([['b', 'c']]);
});

it('derives severities from the table alone, never from inherited names', () => {
  // The table is an ordinary object, so a plain `table['toString']` would find an inherited
  // function instead of nothing.
  const policy = { policyVersion: 3, table: { known: 'security' } } as const;
  expect(deriveSeverity(policy, 'known')).toBe('security');
  // A string given to `toThrow` needs to be only a part of the message, so the prefix and the
  // ending are left open.
  expect(() => deriveSeverity(policy, 'toString')).toThrow(
    'SeverityPolicy(v3) 未覆盖 DomainFact variant=toString',
  );
  // The gaps come back in the order in which the variants were asked for.
  expect(severityPolicyGaps(policy, ['known', 'toString', 'other'])).toEqual(['toString', 'other']);
});

// Pairs of a raw record and its reading. They fix the edges: an empty string is a valid value,
// unrelated keys are dropped, and a second known field, one of the wrong kind or one that is no
// string makes the record unknown.
it.each<[unknown, Continuation]>([
  [
    { kind: 'eligible-resume', continuityProof: 'p' },
    { kind: 'eligible-resume', continuityProof: 'p' },
  ],
  [
    { kind: 'eligible-recover', checkpointRef: '' },
    { kind: 'eligible-recover', checkpointRef: '' },
  ],
  [
    { kind: 'ineligible', reasonCode: 'r', more: 1 },
    { kind: 'ineligible', reasonCode: 'r' },
  ],
  [{ kind: 'expired', unrelated: 1 }, { kind: 'expired' }],
  [{ kind: 'expired', reasonCode: 'r' }, { kind: 'unknown' }],
  [{ kind: 'eligible-resume', continuityProof: 'p', checkpointRef: 'EXTRA' }, { kind: 'unknown' }],
  [{ kind: 'eligible-resume', checkpointRef: 'p' }, { kind: 'unknown' }],
  [{ kind: 'ineligible' }, { kind: 'unknown' }],
  [{ kind: 'ineligible', reasonCode: 5 }, { kind: 'unknown' }],
  [null, { kind: 'unknown' }],
  ['expired', { kind: 'unknown' }],
])('continuation %j is %j', (raw, expected) => expect(validateContinuation(raw)).toEqual(expected));
