// Runs before each file of unit tests.
import { afterAll } from 'vitest';

if (typeof document !== 'undefined') {
  const { cleanup, configure } = await import('@testing-library/react');
  // What a test awaits on a page may take its time on a busy machine.
  configure({ asyncUtilTimeout: 30_000 });
  // A timer of what is still shown must not outlive the page.
  afterAll(cleanup);
}
