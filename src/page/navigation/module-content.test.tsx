// @vitest-environment jsdom
import { lookup } from '@corvel/i18n';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { LoadedScreen } from './module-content';

afterEach(cleanup);

const Vault = () => <p>the vault</p>;

// The second drawing is read without waiting, so a screen that appeared only after another wait
// would fail here. Both drawings get the same name and the same `load`.
it('shows a screen once it has loaded, and the next time in the first drawing', async () => {
  const load = async () => Vault;
  const first = render(<LoadedScreen name="Vault" load={load} />);
  await screen.findByText('the vault');
  first.unmount();
  expect(render(<LoadedScreen name="Vault" load={load} />).container.textContent).toBe('the vault');
});

it('says so when the files of a screen cannot be had', async () => {
  // Keeps the error output of this expected failure out of the test run.
  vi.spyOn(console, 'error').mockReturnValue();
  render(<LoadedScreen name="Vault" load={() => Promise.reject(new Error('gone'))} />);
  expect((await screen.findByRole('alert')).textContent).toContain(lookup('error.ipc.next'));
});
