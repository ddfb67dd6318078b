/*
 * Keeps the latest events of the runtime's bus as flat entries that a table can show. One
 * subscription numbers each event as it comes and puts it in front, and the oldest entry falls off
 * once the list is full.
 */
import type { BusEnvelope } from '@corvel/page-runtime';
import { useRuntime } from '@corvel/page-runtime/react';
import { useEffect, useState } from 'react';

export const EVENT_LOG_SIZE = 25;

export interface EventLogEntry {
  /** Counts the events since the log began. */
  n: number;
  name: string;
  sequence: number;
  snapshot: string;
  replayable: boolean;
  at: string;
}

/** The latest events of the page's bus, newest first. */
export function useEventLog(): { entries: readonly EventLogEntry[]; size: number } {
  const { bus } = useRuntime();
  const [entries, setEntries] = useState<readonly EventLogEntry[]>([]);
  useEffect(() => {
    let count = 0;
    // Another bus starts a new log: the list is emptied and the count begins again, so their
    // numbers don't mix.
    setEntries([]);
    return bus.onAny((event) => {
      const entry = entryOf(event, ++count);
      // The 26th event pushes out entry 1, while n goes on counting.
      setEntries((latest) => [entry, ...latest].slice(0, EVENT_LOG_SIZE));
    });
  }, [bus]);
  return { entries, size: EVENT_LOG_SIZE };
}

function entryOf({ name, sequence, metadata, timestamp }: BusEnvelope, n: number): EventLogEntry {
  return {
    n,
    name,
    sequence,
    snapshot: metadata.snapshot,
    replayable: metadata.replayable,
    at: new Date(timestamp).toLocaleTimeString('zh-CN', { hour12: false }),
  };
}
