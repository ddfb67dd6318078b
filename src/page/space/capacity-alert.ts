import { lookup, type TextKey } from '@corvel/i18n';

export type CapacityLevel = 'none' | 'attention' | 'urgent' | 'full';

export interface CapacityAlert {
  severity: 'warning' | 'error';
  text: string;
}

/** A warning ends two percent later than it begins, so that it doesn't flicker; in between it is `holding`. */
export function spaceCapacityLevel(
  free: number,
  total: number,
  previous: CapacityLevel,
): { level: CapacityLevel; holding: boolean } {
  const atMost = (percent: number) => free * 100 <= total * percent;
  if (total <= 0) return { level: 'none', holding: false };
  if (free <= 0) return { level: 'full', holding: false };
  if (atMost(5)) return { level: 'urgent', holding: false };
  if ((previous === 'urgent' || previous === 'full') && atMost(7)) return { level: 'urgent', holding: true };
  if (atMost(10)) return { level: 'attention', holding: false };
  if (previous !== 'none' && atMost(12)) return { level: 'attention', holding: true };
  return { level: 'none', holding: false };
}

const TEXTS: Readonly<Record<Exclude<CapacityLevel, 'none'>, { reached: TextKey; held?: TextKey }>> = {
  attention: { reached: 'space.capacity.alert-attention', held: 'space.capacity.alert-attention-holding' },
  urgent: { reached: 'space.capacity.alert-urgent', held: 'space.capacity.alert-urgent-holding' },
  full: { reached: 'space.capacity.alert-full' },
};

/** One memory for every screen, which outlasts a closed drive. */
let lastSpaceCapacityLevel: CapacityLevel = 'none';

/** The same figures twice give the same alert, so it may be asked for while drawing. */
export function spaceCapacityAlert(usedBytes: number, totalBytes: number): CapacityAlert | null {
  const free = Math.max(0, totalBytes - usedBytes);
  const { level, holding } = spaceCapacityLevel(free, totalBytes, lastSpaceCapacityLevel);
  lastSpaceCapacityLevel = level;
  if (level === 'none') return null;
  const { reached, held = reached } = TEXTS[level];
  return { severity: level === 'attention' ? 'warning' : 'error', text: lookup(holding ? held : reached) };
}
