// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import { StrictMode } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import {
  ProviderMissingError,
  RuntimeProvider,
  useAtomSelector,
  useAtomValue,
  useLifecyclePhase,
  useRuntime,
} from './react';
import { createRuntime, type Runtime } from './runtime';
import type { StateAtom } from './state-atom';

// Unmounts what a test has drawn, so that queries on the whole screen do not find leftovers of an
// earlier one.
afterEach(cleanup);

describe('RuntimeProvider', () => {
  it('leaves one live runtime in development mode, which mounts twice', async () => {
    // Keeps each runtime the factory makes, so the test can look at the discarded one too.
    const made: Runtime[] = [];
    const factory = () => {
      made.push(createRuntime());
      return made.at(-1)!;
    };
    const Show = () => useRuntime().runtimeId;
    const { unmount, container } = render(
      <StrictMode>
        <RuntimeProvider factory={factory}>
          <Show />
        </RuntimeProvider>
      </StrictMode>,
    );
    // Strict mode mounts, unmounts and mounts again, which makes two runtimes. Destruction is
    // asynchronous, hence the waiting.
    await vi.waitFor(() => expect(made.map(({ destroyed }) => destroyed)).toEqual([true, false]));
    expect(container.textContent).toBe(made[1]!.runtimeId);
    unmount();
    await vi.waitFor(() => expect(made[1]!.destroyed).toBe(true));
  });

  it('is missed by name', () => {
    // React reports errors thrown while drawing to the console; this keeps the expected one out of
    // the test output.
    const seen = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const Show = () => useRuntime().runtimeId;
    expect(() => render(<Show />)).toThrow(expect.objectContaining({ hookName: 'useRuntime' }));
    expect(new ProviderMissingError('useX').message).toContain('useX() called outside <RuntimeProvider>.');
    seen.mockRestore();
  });
});

describe('hooks', () => {
  interface Value {
    shown: { text: string };
    other: number;
  }

  it('draw a slice again only when it changes, also with a selector written in place', () => {
    // The atom hooks take the atom itself, so no provider is needed here.
    const atom: StateAtom<Value> = createRuntime().atoms.create('a', { shown: { text: 'one' }, other: 0 });
    const draws = vi.fn();
    // The selector is a new function at each drawing and returns a new object each time; only the
    // comparison by text keeps the slice the same.
    const Slice = () => {
      const { text } = useAtomSelector(
        atom,
        ({ shown }) => ({ text: shown.text }),
        (a, b) => a.text === b.text,
      );
      draws(text);
      return text;
    };
    // An output element has the role "status", by which the test finds it below.
    const Whole = () => <output>{useAtomValue(atom).other}</output>;
    render(
      <>
        <Slice />
        <Whole />
      </>,
    );
    // Changes only `other`: the whole value is drawn again, while the slice still has one drawing.
    act(() => atom.set((value) => ({ ...value, other: 7 })));
    expect(screen.getByRole('status').textContent).toBe('7');
    expect(draws.mock.calls).toEqual([['one']]);
    act(() => atom.set((value) => ({ ...value, shown: { text: 'two' } })));
    expect(draws.mock.calls).toEqual([['one'], ['two']]);
  });

  it('follow the phase of the runtime', async () => {
    const runtime = createRuntime();
    const Phase = () => useLifecyclePhase() ?? 'none';
    const { container } = render(
      <RuntimeProvider runtime={runtime}>
        <Phase />
      </RuntimeProvider>,
    );
    expect(container.textContent).toBe('none');
    // The phase store tells its listeners in a microtask, so the async form of `act` is needed to
    // let the update through.
    await act(async () => {
      await runtime.lifecycle.trigger('spawn');
      await runtime.lifecycle.trigger('activate');
    });
    expect(container.textContent).toBe('activate');
  });
});
