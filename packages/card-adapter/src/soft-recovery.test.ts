/*
 * Runs a soft mount that gets no answer through the real adapter on a fake card host, once for
 * each verdict of the supervisor. The fakes write what happens to them into `steps`, so the test
 * checks the order of the recovery as well as the failure the caller gets.
 */
import { type NativeHostBinding, NativeHostTimeoutError, type SoftMountOutcome } from '@corvel/native-card';
import { expect, it } from 'vitest';
import { createCardAdapter } from './adapter';

const TARGET = 'M:\\space';
const incident = { what: 'still mounted' };
const unknown = { stateUnknown: true, requiresReconcile: true, operationKind: 'recovery' };
const unsafe = { code: 'ADAPTER_RECOVERY_UNSAFE', message: 'soft mount recovery unsafe' };

// Each row holds the case, what the supervisor returns (or throws, if it is an `Error`), and the
// fields the failure must have.
it.each<[string, SoftMountOutcome | Error, object]>([
  [
    'proved safe',
    {},
    { code: 'ADAPTER_TIMEOUT', message: `soft mount ${TARGET} timed out; converged safe`, details: unknown },
  ],
  [
    'left something behind',
    { incident, delivery: { deliveryStatus: 'persisted' } },
    { ...unsafe, details: { recoveryIncident: incident, incidentDelivery: { deliveryStatus: 'persisted' } } },
  ],
  [
    'left something behind that nobody recorded',
    { incident, delivery: { deliveryStatus: 'not-persisted' } },
    { ...unsafe, details: expect.objectContaining({ requiresProcessFailClosed: true }) },
  ],
  [
    'could not be judged',
    new Error('no proof'),
    { code: 'ADAPTER_RECOVERY_UNSAFE', message: 'no proof', details: unknown },
  ],
])(
  'ends the card host of a soft mount without answer that %s, and goes on',
  async (_case, outcome, expected) => {
    const steps: string[] = [];
    const createLink = (): NativeHostBinding => {
      steps.push('card host started');
      return {
        bindingInstanceId: 'link',
        generationId: 0,
        // Only the mount stays without an answer. Any other call gets a count of 1, which the last
        // check reads.
        async call({ fn }) {
          if (fn === 'QCRDMountVolume') throw new NativeHostTimeoutError(fn, 30_000);
          return { ok: true, value: { cnt: 1 } as never };
        },
        createNativeSecureKeyLease: async () => ({
          nativeKeyRef: 'key',
          dispose: async () => void steps.push('key given back'),
        }),
        dispose: async () => steps.push('card host ended') as never,
      };
    };
    // `recoveryDeps` has to be there, even if empty: without it the recovery fails before it ends
    // the card host.
    const card = createCardAdapter({
      bindingFactory: {
        create: createLink,
        createRecoverySupervisor: () => ({
          async proveSoftMountSafe(mount) {
            steps.push('judged');
            // Generation 1 shows that the count was raised before the judging. A mismatch throws
            // inside the recovery and comes out as its failure message, which then matches no row.
            expect(mount).toEqual({ target: TARGET, deadlineMs: 30_000, maxAttempts: 3, generation: 1 });
            if (outcome instanceof Error) throw outcome;
            return outcome;
          },
        }),
      },
      recoveryDeps: {},
      presencePollMs: 0,
    });

    const key = { byteLength: 32, lend: <T>(use: (rawKey: Uint8Array) => T) => use(new Uint8Array(32)) };
    const volume = { fileName: TARGET, deviceIndex: 1, driveLetter: 'S' };
    await expect(card.volume.mountSoftRecoveryVolume?.(volume, key)).rejects.toMatchObject(expected);
    // The key comes last because the mount gives its lease back only after the whole recovery,
    // when the host that held it has ended.
    const converged = ['card host ended', 'judged', 'card host started', 'key given back'];
    expect(steps).toEqual(['card host started', ...converged]);
    // The new card host takes calls, whatever the verdict was.
    expect(await card.session.getCardCount()).toBe(1);
  },
);
