// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { drawPicture } from './draw-picture';

/** It never answers. */
class SilentWorker {
  /**
   * Posting an order adds one and terminating takes one away, so it comes back to 0 only when
   * every worker with an order was stopped.
   */
  static atWork = 0;
  postMessage = () => SilentWorker.atWork++;
  terminate = () => SilentWorker.atWork--;
}

/** Reads the size of any picture. */
class ReadingImage {
  naturalWidth = 4;
  naturalHeight = 3;
  onload = () => undefined;
  set src(_url: string) {
    queueMicrotask(() => this.onload());
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('Worker', SilentWorker);
  vi.stubGlobal('Image', ReadingImage);
  Object.assign(URL, { createObjectURL: () => '', revokeObjectURL: () => undefined });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Its first byte makes it a JPEG, which skips the check for movement, and it ends before any scan.
 * Nothing refuses it before a worker is started.
 */
const JPEG = new Uint8Array([0xff, 0xd8, 0xff, 0xd9]);

it('gives up a picture that takes too long, and at once one that nobody looks at any more', async () => {
  const leaving = new AbortController();
  const left = drawPicture(JPEG, leaving.signal).catch(() => 'left');
  const slow = drawPicture(JPEG);
  await vi.advanceTimersByTimeAsync(1000);
  expect(SilentWorker.atWork).toBe(2);
  leaving.abort();
  expect([await left, SilentWorker.atWork]).toEqual(['left', 1]);
  // With the second already passed, this goes beyond the 20 seconds that a worker gets.
  await vi.advanceTimersByTimeAsync(30_000);
  expect([await slow, SilentWorker.atWork]).toEqual(['too-complex', 0]);
});
