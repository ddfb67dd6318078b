import { WorkspaceVolumeError } from '@corvel/client-workflows';
import { expect, it } from 'vitest';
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
