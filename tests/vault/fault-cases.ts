import { expect, it } from 'vitest';
import { FAULTS, type FaultName, FaultSweep, hasStrace, NO_STRACE } from './fault-sweep';
import { NO_SMALL_DISK, smallDisk } from './small-disk';

/** The same cases for the short run and the long one, which differ in how many points they leave out. */
export function faultCases({ stride, pagesMore }: { stride: number; pagesMore: number }): void {
  it.concurrent.for(Object.keys(FAULTS) as FaultName[])(
    'opens with the state before or after the change: %s',
    async (fault, { skip, annotate }) => {
      skip(!hasStrace, NO_STRACE);
      const { runs, spoiled } = await FaultSweep.run((sweep) => sweep.atSystemCalls(fault, stride));
      await annotate(`${spoiled} of ${runs} runs met their fault`);
      // Ids are random, so a run may make a folder less than the one that was counted.
      expect(spoiled).toBeGreaterThan(runs * 0.8);
    },
  );

  it.concurrent.for([
    ['goes on', false],
    ['is opened again', true],
  ] as const)(
    'loses nothing on a full disk when it %s after each failure',
    async ([, reopens], { skip, annotate }) => {
      const disk = (await smallDisk()) ?? skip(NO_SMALL_DISK);
      try {
        const failures = await FaultSweep.run((sweep) => sweep.onFullDisk(disk, { pagesMore, reopens }));
        await annotate(`${failures} tries found the disk full`);
        expect(failures).toBeGreaterThan(15);
      } finally {
        await disk.remove();
      }
    },
  );
}
