/*
 * Renders the two list sections of the home page from a section state that is either an absence,
 * shown as a note in the card, or ready with rows. The attention list shows its rows in full,
 * while the continue list starts folded and keeps its own open or closed state. A `partial` flag
 * adds a note below the rows, and for an empty continue list it changes what is said, so that
 * missing data isn't taken for nothing to do.
 */
import { lookup } from '@corvel/i18n';
import { useState } from 'react';
import { Button, CheckCircleIcon, InfoIcon, Verbatim } from '../kit';
import type { AttentionItem, ContinueItem, OverviewModel } from './overview-model';
import { ActionButton, OverviewCard, OverviewNote, PartialNote } from './overview-parts';

const FIRST_ROWS = 3;

export function AttentionSection({ state }: { state: OverviewModel['attention'] }) {
  return (
    <OverviewCard title={lookup('overview.section.attention')} testId="ov-attention">
      {state.kind === 'ready' ? (
        <>
          <ul>
            {state.data.map((item) => (
              <AttentionRow key={item.key} item={item} />
            ))}
          </ul>
          {state.partial && <PartialNote />}
        </>
      ) : (
        <OverviewNote state={state} />
      )}
    </OverviewCard>
  );
}

/**
 * Null and 0 differ here: null gives a dash and the note on why, 0 gives a plain 0 in the neutral
 * tone. The unit is hidden from sight and goes with a number only.
 */
function AttentionRow({ item: { key, label, value, unit, note, action } }: { item: AttentionItem }) {
  return (
    <li className="cvl-overview__row" data-testid={`ov-attention-${key}`}>
      <span className="cvl-overview__count cvl-numbers" data-tone={value ? 'primary' : 'neutral'}>
        {value ?? '—'}
        {value !== null && unit && <span className="cvl-visually-hidden">{` ${unit}`}</span>}
      </span>
      <div className="cvl-overview__row-texts">
        <p className="cvl-overview__name">{label}</p>
        {value === null && <p className="cvl-overview__small">{note}</p>}
      </div>
      {action && <ActionButton action={action} variant="text" size="sm" />}
    </li>
  );
}

export function ContinueSection({ state }: { state: OverviewModel['continue'] }) {
  const [expanded, setExpanded] = useState(false);

  // Called as a function, not rendered as a component: one defined in here would have a new
  // identity at each render, and React would mount its rows anew, losing the busy state of their
  // buttons.
  function content() {
    if (state.kind !== 'ready') return <OverviewNote state={state} />;
    const { data, partial } = state;
    // An undefined `data-tone` leaves the attribute off, so the partial case isn't marked as a
    // success.
    if (data.length === 0) {
      return (
        <p className="cvl-overview__note" data-tone={partial ? undefined : 'success'}>
          <span aria-hidden="true">{partial ? <InfoIcon /> : <CheckCircleIcon />}</span>
          {lookup(partial ? 'overview.partial' : 'overview.continue.empty')}
        </p>
      );
    }
    // With seven items, three rows show and the button brings the other four; with three or fewer
    // there is no button.
    return (
      <>
        <ul>
          {(expanded ? data : data.slice(0, FIRST_ROWS)).map((item) => (
            <ContinueRow key={item.id} item={item} />
          ))}
        </ul>
        {data.length > FIRST_ROWS && (
          <Button
            size="sm"
            className="cvl-overview__more"
            aria-expanded={expanded}
            onClick={() => setExpanded(!expanded)}
            data-testid="ov-more"
          >
            {lookup(expanded ? 'overview.less' : 'overview.more')}
          </Button>
        )}
        {partial && <PartialNote />}
      </>
    );
  }

  return (
    <OverviewCard title={lookup('overview.section.continue')} testId="ov-continue">
      {content()}
    </OverviewCard>
  );
}

function ContinueRow({
  item: { type, object, stage, tone = 'neutral', time, action },
}: {
  item: ContinueItem;
}) {
  // The separators belong to the optional parts, so a row without an object or a time shows no
  // stray dot.
  return (
    <li className="cvl-overview__row" data-testid="ov-task">
      <div className="cvl-overview__row-texts">
        <p className="cvl-overview__name">
          {type}
          {object && <Verbatim className="cvl-overview__object">{` · ${object}`}</Verbatim>}
        </p>
        <p className="cvl-overview__state" data-tone={tone}>
          {stage}
          {time && <span className="cvl-overview__small cvl-numbers">{` · ${time}`}</span>}
        </p>
      </div>
      <ActionButton action={action} size="sm" />
    </li>
  );
}
