/*
 * Drives `watchPower` through sleep, waking and a second sleep on a scripted desktop, with every
 * callback writing into one list, so that the order of effects can be compared.
 */
import { ScriptedDesktop } from '@corvel/desktop/scripted';
import { expect, it, vi } from 'vitest';
import { watchPower } from './power';

it('closes the space before sleep, and looks for leftovers after it', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
  const desktop = new ScriptedDesktop();
  const doings: string[] = [];
  let drive: string | null = 'M';
  watchPower({
    power: desktop.power,
    resetActivation: () => undefined,
    space: {
      drive: () => drive,
      close: async () => {
        await undefined;
        // Written a microtask late, so 'forget PIN' comes first: the suspend handler doesn't await
        // the closing.
        doings.push(`close ${drive}`);
        drive = null;
        // The close after waking is the list's fourth entry and rejects, which `watchPower` must
        // swallow.
        if (doings.length > 2) throw new Error('nothing to close');
      },
    },
    spaceHost: { onSuspend: () => doings.push('forget PIN') },
    resyncCard: () => doings.push('read card'),
  });
  const settled = () => new Promise((done) => setTimeout(done));
  desktop.suspend();
  await settled();
  desktop.resume();
  await settled();
  desktop.suspend();
  await settled();
  expect(doings).toEqual(['forget PIN', 'close M', 'read card', 'close null', 'forget PIN']);
  vi.restoreAllMocks();
});
