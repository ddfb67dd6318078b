/*
 * Wraps the functions of a driver library so that their calls are logged and can go wrong on
 * order. A call is first noted, then the desk is asked for a fault that is due, and that decides
 * whether the real function runs and when an answer comes.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { QcrdResult } from '@corvel/native-card/protocol';
import type { CallLog } from './call-log';
import type { Desk, FaultKind } from './desk';
import type { DriverLibrary } from './driver-library';
import type { Revisions } from './revisions';
import { pinRefusal } from './simulated-driver';

const LATE_MS = 5000;

type AnyFunction = (...args: unknown[]) => QcrdResult | Promise<QcrdResult>;

const never = () => new Promise<never>(() => {});

/** Counts this call towards the faults that wait for the function, and takes the one that is due. */
function dueFault(desk: Revisions<Desk>, fn: string): FaultKind | null {
  // Without a fault for this function the desk is only read, not changed.
  if (!desk.read().faults.some((fault) => fault.fn === fn)) return null;
  return desk.change((state) => {
    // All faults of the function count down, but a call takes only one. Of two ordered for call 1,
    // the second is left at 0, goes to -1 with the next call and is still found by `<= 0`.
    for (const fault of state.faults) if (fault.fn === fn) fault.call -= 1;
    const due = state.faults.find((fault) => fault.fn === fn && fault.call <= 0);
    state.faults = state.faults.filter((fault) => fault !== due);
    return due?.how ?? null;
  });
}

/** The same library, with each call noted in the log and the ordered faults happening. */
export function withFaults(library: DriverLibrary, desk: Revisions<Desk>, log: CallLog): DriverLibrary {
  const wrap =
    (fn: string, run: AnyFunction): AnyFunction =>
    async (...args) => {
      const ended = log.begin(fn);
      // `more` brings a mount fault to the function, behind the caller's own arguments.
      const answer = await answerOf(fn, (...more) => run(...args, ...more));
      // Not reached when the answer never comes or the function throws: the log then keeps the
      // call without an end.
      ended();
      return answer;
    };

  async function answerOf(fn: string, run: AnyFunction): Promise<QcrdResult> {
    const how = dueFault(desk, fn);
    if (how === null) return run();
    if (typeof how === 'number') {
      const { cards, inserted } = desk.read();
      const card = inserted[0] && cards[inserted[0].card];
      const checksPin = fn === 'QCRDVerifyPinCode' || fn === 'QCRDSetPinCode';
      return pinRefusal(how, checksPin ? card : undefined);
    }
    if (how === 'raw' || how === 'no-drive') return run(how);
    if (how === 'crash') process.kill(process.pid, 'SIGKILL');
    // Both start together, so the answer comes after the pause or after the work, whichever takes
    // longer.
    if (how === 'late') return (await Promise.all([run(), pause(LATE_MS)]))[0];
    if (how === 'silent-after') await run();
    return never();
  }

  return Object.fromEntries(
    Object.entries(library).map(([fn, run]) => [fn, wrap(fn, run as AnyFunction)]),
  ) as DriverLibrary;
}
