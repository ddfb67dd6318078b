/*
 * Turns a command into the id of the open drawer, or null for none. Toggling the drawer that is
 * open closes it; opening it again leaves it open.
 */
import type { StateAtom } from '@corvel/page-runtime';
import type { DrawerId } from './atoms';

export type DrawerCommand = { kind: 'open' | 'toggle'; drawer: DrawerId } | { kind: 'close' };

/** The one writer of "ui.drawer". */
export function applyDrawerCommand(
  command: DrawerCommand,
  { drawerAtom }: { drawerAtom: StateAtom<DrawerId | null> },
): void {
  const open = drawerAtom.get();
  if (command.kind === 'close') drawerAtom.set(null);
  else if (command.kind === 'toggle' && open === command.drawer) drawerAtom.set(null);
  else drawerAtom.set(command.drawer);
}
