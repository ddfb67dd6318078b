import { type CardAdapter, createCardAdapter } from '@corvel/card-adapter';
import { type NativeHostBinding, NativeHostTimeoutError } from '@corvel/native-card';
import type { NativeHostReply, QcrdResult } from '@corvel/native-card/protocol';
import { serveCalls } from '../../simulators/card/card-host';
import { type Compute, type Job, runJob } from '../../simulators/card/card-processor';
import { openDesk } from '../../simulators/card/desk';
import { simulatedDriver } from '../../simulators/card/simulated-driver';

/**
 * A status of the driver; or no answer in time from a call that is never carried out ("silent-before"), at once
 * ("silent-after"), or only just before the next one ("late").
 */
export type Spoiling = number | 'silent-before' | 'silent-after' | 'late';

/** The simulated card in this process, where running out of time takes none. */
export interface SpoilableCard {
  adapter: CardAdapter;
  /** The driver functions called so far. */
  calls: string[];
  /** A call to come, 1 being the next: of this function, or without one of any. */
  spoil(fault: { fn?: string; call?: number; how: Spoiling }): void;
  /** Called before each call, with the function's name. */
  beforeCall: (fn: string) => void;
}

const compute = (async (name: string, ...args: unknown[]) => runJob({ name, args } as Job)) as Compute;

export function spoilableCard(folder: string): SpoilableCard {
  const driver = Promise.resolve(simulatedDriver(openDesk(folder), compute));
  const calls: string[] = [];
  const faults: { fn?: string; call: number; how: Spoiling }[] = [];
  let overdue: (() => Promise<unknown>) | null = null;

  async function carryOut(cmd: { fn: string }): Promise<QcrdResult> {
    const reply = await new Promise<NativeHostReply>((resolve) =>
      serveCalls(driver, resolve)({ kind: 'call', id: 'call', generation: 0, cmd }),
    );
    if (reply.kind !== 'callOk') throw new Error(`${cmd.fn} failed in the driver`);
    return reply.result;
  }

  async function call(cmd: { fn: string }, { timeoutMs }: { timeoutMs: number }): Promise<QcrdResult> {
    await overdue?.();
    overdue = null;
    spoilable.beforeCall(cmd.fn);
    calls.push(cmd.fn);
    const how = faults.filter((fault) => (fault.fn ?? cmd.fn) === cmd.fn && --fault.call === 0)[0]?.how;
    if (how === undefined) return carryOut(cmd);
    if (typeof how === 'number') return { ok: false, qcrdCode: how };
    if (how === 'silent-after') await carryOut(cmd);
    if (how === 'late') overdue = () => carryOut(cmd);
    throw new NativeHostTimeoutError(cmd.fn, timeoutMs);
  }

  const binding = { bindingInstanceId: 'in-process', generationId: 0, call } as unknown as NativeHostBinding;
  const adapter = createCardAdapter({
    bindingFactory: {
      create: () => binding,
      createRecoverySupervisor: () => {
        throw new Error('no card host to supervise');
      },
    },
    presencePollMs: 0,
  });
  const spoilable: SpoilableCard = {
    adapter,
    calls,
    spoil: (fault) => void faults.push({ call: 1, ...fault }),
    beforeCall: () => undefined,
  };
  return spoilable;
}
