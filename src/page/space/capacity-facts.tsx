/*
 * Draws storage figures as a list of labels and values, and names the ready variant of the
 * capacity info.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { SpaceCapacityInfo } from '#shared/space';

export type CapacityReady = Extract<SpaceCapacityInfo, { state: 'ready' }>;

interface Fact {
  label: TextKey;
  value: string;
  testId?: string;
}

/**
 * A row of false is skipped, so callers can put a condition in place. Labels serve as keys and
 * must differ within one list.
 */
export function CapacityFacts({ rows }: { rows: readonly (Fact | false)[] }) {
  return (
    <dl className="cvl-capacity__facts">
      {rows.map(
        (row) =>
          row && (
            <div key={row.label}>
              <dt>{lookup(row.label)}</dt>
              <dd className="cvl-numbers" data-testid={row.testId}>
                {row.value}
              </dd>
            </div>
          ),
      )}
    </dl>
  );
}
