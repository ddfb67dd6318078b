/*
 * Tests navigation without a real main process. `dispatchNavIntent` runs against a mocked
 * `request` and a fresh atom, and the tests look at the result, the atom and whether a request
 * went out. The shell's route and the registry check are pure functions, tested as tables.
 */
import { createRuntime, type StateAtom } from '@corvel/page-runtime';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { ModuleId } from '#shared/modules';
import type { NavRequestResult } from '#shared/navigation';
import { dispatchNavIntent } from './nav-intent';
import { validateModuleRegistry } from './registry-check';
import { resolveShellRoute } from './shell-route';

describe('dispatchNavIntent', () => {
  let navAtom: StateAtom<ModuleId>;
  const request = vi.fn<() => Promise<NavRequestResult>>();
  // A function, because `beforeEach` replaces `navAtom`: an object built once here would hold it
  // while still undefined.
  const context = () => ({ bridge: { nav: { request } }, navAtom, expectedSnapshotRevision: 4 });

  beforeEach(() => {
    // Drops earlier calls as well as the prepared answer; otherwise the last test's
    // `not.toHaveBeenCalled` would see the requests of the tests before it.
    request.mockReset();
    navAtom = createRuntime().atoms.create<ModuleId>('nav.section', 'overview');
  });

  it('goes where the main process lets it', async () => {
    request.mockResolvedValue({ ok: true, moduleId: 'vault', kind: 'reachable', snapshotRevision: 5 });
    expect(await dispatchNavIntent({ kind: 'navigate', to: 'vault' }, context())).toEqual({
      accepted: true,
      verdict: 'reachable',
    });
    // 4 is the revision the caller decided on, not the 5 that comes back.
    expect(request).toHaveBeenCalledWith('vault', 4);
    expect(navAtom.get()).toBe('vault');
  });

  it('stays after a refusal, and passes on its reason', async () => {
    request.mockResolvedValue({
      ok: false,
      moduleId: 'vault',
      kind: 'blocked',
      reason: 'r',
      snapshotRevision: 5,
    });
    expect(await dispatchNavIntent({ kind: 'navigate', to: 'vault' }, context())).toEqual({
      accepted: false,
      verdict: 'blocked',
      reason: 'r',
    });
    expect(navAtom.get()).toBe('overview');
  });

  it('refuses a page that nobody registered without asking', async () => {
    const logged = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const intent = { kind: 'openWith', to: 'vault', target: { pageId: 'x' } } as const;
    expect(await dispatchNavIntent(intent, context())).toMatchObject({
      accepted: false,
      verdict: 'page-not-registered',
    });
    // An unregistered page is an ordinary result, but an unknown module makes `isPageRegistered`
    // throw, which the async function turns into a rejection.
    await expect(dispatchNavIntent({ ...intent, to: 'x' as ModuleId }, context())).rejects.toThrow(
      '[registry] ',
    );
    expect(request).not.toHaveBeenCalled();
    logged.mockRestore();
  });
});

// The second and fourth rows set the flag that their state ignores: a hold doesn't affect 'mock',
// nor a preview 'Authenticated'.
it.each([
  ['pending', false, false, 'pending'],
  ['mock', false, true, 'product'],
  ['mock', true, false, 'auth'],
  ['Authenticated', true, false, 'product'],
  ['Renewing', false, true, 'auth'],
  ['LoggingIn', false, false, 'auth'],
] as const)('account %s, preview %s, hold %s: %s', (authState, preview, hold, route) =>
  expect(resolveShellRoute(authState, preview, hold)).toBe(route),
);

// The order of the checks shows here: `a,a` also lacks b, yet the duplicate is reported, and
// `a,b,c` fails as a foreign row before the order is compared.
it.each([
  [['a', 'b'], null],
  [['a', 'a'], '[registry] modules registered more than once: a'],
  [['a'], '[registry] modules without a row, which the rail would lack: b'],
  [['a', 'b', 'c'], '[registry] rows that are no module: c'],
  [['b', 'a'], '[registry] modules out of order: b,a instead of a,b'],
])('registry %j', (ids, message) => {
  const check = () => validateModuleRegistry(ids, ['a', 'b']);
  if (message === null) check();
  else expect(check).toThrow(message);
});
