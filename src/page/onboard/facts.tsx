import type { ComponentProps, ComponentType, ReactNode } from 'react';
import type { GlyphProps } from '../kit';
import './facts.css';

export interface Fact {
  label: string;
  value: ReactNode;
  glyph?: ComponentType<GlyphProps>;
  testId?: string;
  /** Written out for tests and styles. */
  state?: string;
}

interface FactsProps extends ComponentProps<'ul'> {
  label: string;
  facts: readonly Fact[];
  /** Side by side, with large values. */
  tiles?: boolean;
}

/** Named values to be read before going on. */
export function Facts({ label, facts, tiles = false, ...rest }: FactsProps) {
  return (
    <ul {...rest} className="cvl-facts" aria-label={label} data-tiles={tiles}>
      {facts.map(({ label, value, glyph: Glyph, testId, state }) => (
        <li key={label} className="cvl-facts__row" data-testid={testId} data-state={state}>
          {Glyph && <Glyph className="cvl-facts__glyph" />}
          <span className="cvl-facts__label">{label}</span>
          <span className="cvl-facts__value">{value}</span>
        </li>
      ))}
    </ul>
  );
}
