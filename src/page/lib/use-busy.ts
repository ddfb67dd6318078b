import { useState } from 'react';

/** For a button whose request shows its effect elsewhere: busy until it has settled, however it ends. */
export function useBusy(): [busy: boolean, during: (work: Promise<unknown>) => void] {
  const [running, setRunning] = useState(0);
  function during(work: Promise<unknown>) {
    setRunning((count) => count + 1);
    void work.catch(() => undefined).finally(() => setRunning((count) => count - 1));
  }
  return [running > 0, during];
}
