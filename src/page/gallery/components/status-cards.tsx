/*
 * Shows a status card for every state of the space, then two cards at a narrow width, one of them
 * with its action loading. The look and the words come from the kit's own tables, so the section
 * follows them when a state is added or changed.
 */
import { lookup } from '@corvel/i18n';
import {
  SPACE_STATE_PRESENTATION,
  SPACE_STATE_TEXTS,
  type SpaceStateAction,
  type SpaceViewState,
  StatusCard,
  WorkspaceModuleIcon,
} from '../../kit';
import type { Section } from '../section';
import { Show } from '../show';

/**
 * The `satisfies` check makes the compiler ask for a text key for every SpaceStateAction, while
 * `as const` keeps the exact keys for `lookup`.
 */
const ACTIONS = {
  open: 'space.action.open',
  'recheck-connection': 'space.action.recheck-connection',
  'recheck-status': 'space.action.recheck-status',
} as const satisfies Record<SpaceStateAction, string>;

/**
 * A state without an action in the presentation table gets no button, and `loading` then has no
 * effect.
 */
function StateCard({ state, loading = false }: { state: SpaceViewState; loading?: boolean }) {
  const { tone, busy, action } = SPACE_STATE_PRESENTATION[state];
  // These are text keys, so they pass through `lookup` before they reach the card.
  const { title, desc } = SPACE_STATE_TEXTS[state];
  return (
    <StatusCard
      state={state}
      tone={tone}
      busy={busy}
      icon={<WorkspaceModuleIcon size={56} />}
      title={lookup(title)}
      description={lookup(desc)}
      action={action ? { label: lookup(ACTIONS[action]), onClick: () => undefined, loading } : undefined}
    />
  );
}

function StatusCardSection() {
  return (
    <>
      <Show name="every state of the card and its space" column>
        {(Object.keys(SPACE_STATE_TEXTS) as SpaceViewState[]).map((state) => (
          <StateCard key={state} state={state} />
        ))}
      </Show>
      <Show name="as narrow as a drawer; its action running">
        <div style={{ width: 372 }}>
          <StateCard state="not-open" loading />
        </div>
        <div style={{ width: 372 }}>
          <StateCard state="opening" />
        </div>
      </Show>
    </>
  );
}

export const section: Section = { title: 'Status card', Content: StatusCardSection };
