/*
 * Puts MountedDrive on a fake port whose dismount refuses, and follows what overdue answers. The
 * flag `stands` plays the drive's root.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { WorkspaceVolumeError } from '@corvel/client-workflows';
import { expect, it, vi } from 'vitest';
import { MountedDrive } from './mounted-drive';

it('tells of each close that is refused, however soon it follows on another', async () => {
  let stands = false;
  const drive = new MountedDrive({
    port: {
      format: async () => undefined,
      mount: async () => {
        stands = true;
      },
      dismount: async () => {
        throw new WorkspaceVolumeError('COMM_FAIL', 'refused');
      },
    },
    rootExists: () => stands,
    rootIdentity: () => null,
    onOpened: () => undefined,
    onChange: () => undefined,
  });
  // In the second round the retry loop of the first is still in its pause, so the new refusal must
  // be told without it.
  for (let time = 0; time < 2; time++) {
    await drive.open('M', async (opening) => {
      await drive.volume.mount({ lpFileName: '', deviceIndex: 1, driveLetter: 'M:' });
      opening.finish();
    });
    expect(drive.overdue()).toBeNull();
    await drive.close(
      async () => undefined,
      () => ({ registered: [], usual: 'M' }),
    );
    expect(drive.overdue()).toBe('unverified');
  }
});

it('goes on telling why a close is refused while it is tried again, however long each try takes', async () => {
  const told: (string | null)[] = [];
  let stands = true;
  let hasRoom = false;
  const drive = new MountedDrive({
    port: {
      format: async () => undefined,
      mount: async () => undefined,
      dismount: async () => {
        // Settled as the try begins, so room made halfway only helps the next one.
        const isRefused = !hasRoom;
        await pause(isRefused ? 100 : 600);
        if (isRefused) throw new WorkspaceVolumeError('SPACE_INSUFFICIENT', 'full');
        stands = false;
        // The root is gone but the driver hasn't answered, and overdue must still say 'closing'.
        await pause(400);
        told.push('plain files are cleared away');
      },
    },
    rootExists: () => stands,
    rootIdentity: () => null,
    onOpened: () => undefined,
    onChange: () => {
      if (drive.overdue() !== told.at(-1)) told.push(drive.overdue());
    },
    closeAgainMs: 5,
    closePatienceMs: 10,
  });
  await drive.close(
    async () => undefined,
    () => ({ registered: ['M'], usual: 'M' }),
  );
  // Long enough for several refused tries of 100 ms. Patience is twice the last refusal, about 200
  // ms, so none of them brings 'closing' back.
  await pause(500);
  expect(told).toEqual(['closing', 'disk-full']);

  hasRoom = true;
  await vi.waitUntil(() => told.at(-1) === null, 10_000);
  // The try that succeeds takes longer than that patience, hence the second 'closing'.
  expect(told).toEqual(['closing', 'disk-full', 'closing', 'plain files are cleared away', null]);
});
