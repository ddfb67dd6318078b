const SHORTEST_GAP_MS = 100;
/** Telling takes at most one part in so many of the time. */
const TIME_SHARE = 20;

export interface Paced {
  /** Tells now, or when the next turn has come; the last request always gets through. */
  request(): void;
  /** Forgets a request that still waits: its news went out another way. */
  cancel(): void;
}

/** For progress: tells at most ten times a second, and more seldom the longer the telling takes. */
export function paced(tell: () => void): Paced {
  let nextTurnMs = 0;
  let timer: NodeJS.Timeout | undefined;

  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
  }

  function request(): void {
    const begunMs = performance.now();
    if (begunMs < nextTurnMs) {
      timer ??= setTimeout(
        () => {
          timer = undefined;
          request();
        },
        Math.ceil(nextTurnMs - begunMs),
      ).unref();
      return;
    }
    cancel();
    tell();
    nextTurnMs = begunMs + Math.max(SHORTEST_GAP_MS, (performance.now() - begunMs) * TIME_SHARE);
  }

  return { request, cancel };
}
