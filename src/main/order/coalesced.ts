/** One run at a time. A call during a run has it make one more pass, and gets what its last pass gives. */
export function coalesced<Result>(pass: () => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | null = null;
  let again = false;

  async function run(): Promise<Result> {
    try {
      for (;;) {
        again = false;
        const result = await pass();
        if (!again) return result;
      }
    } finally {
      running = null;
    }
  }

  return () => {
    again = true;
    running ??= run();
    return running;
  };
}
