/*
 * Draws the rail of modules as two lists, main and bottom, out of MODULE_REGISTRY. Whether an
 * entry can be clicked follows from the projection in policy.verdicts; the selected section, the
 * open tasks and the update news come from further atoms. A click runs enter, which navigates and
 * merely logs when the answer says that the verdicts were out of date, so the user has to click
 * again.
 */
import { lookup } from '@corvel/i18n';
import { log } from '@corvel/log';
import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { ReactNode } from 'react';
import type { ModuleId } from '#shared/modules';
import type { VerdictProjection } from '#shared/navigation';
import { Badge, requestConversationTarget } from '../kit';
import { LOGO_URL } from '../lib/logo';
import { MODULE_REGISTRY, type ModuleDescriptor } from '../navigation/module-registry';
import { useNavigate } from '../navigation/nav-intent';
import { updateHasNews } from '../settings/update-news';
import { openTaskCount } from '../tasks/open-task-count';
import { NavItemButton } from './nav-item-button';
import './navigation-rail.css';

/** The way to the modules. Which of them are open, the main process has judged. */
export function NavigationRail() {
  const { atoms } = useRuntime();
  const selected = useAtomValue(atoms.get('nav.section'));
  // The whole projection is selected but compared by snapshotRevision, so a new object with the
  // same revision counts as unchanged. Verdicts that change must therefore come with a new
  // revision to be seen here.
  const { verdicts } = useAtomSelector(
    atoms.get('policy.verdicts'),
    (projection) => projection,
    isSameRevision,
  );
  const openTasks = useAtomSelector(atoms.get('tasks.state'), openTaskCount);
  const hasUpdateNews = useAtomSelector(atoms.get('update.state'), updateHasNews);
  const navigate = useNavigate();

  // Modules without an entry in these two maps fall back to 0 and false below. To give another
  // module a count or a dot, add it here.
  const counts: Partial<Record<ModuleId, number | null>> = { tasks: openTasks };
  const marks: Partial<Record<ModuleId, boolean>> = { settings: hasUpdateNews };

  async function enter(moduleId: ModuleId) {
    // Out of the contact book, too, which is a part of that module.
    if (moduleId === 'messaging') requestConversationTarget({ kind: 'conversations' });
    const result = await navigate(moduleId);
    if (result?.verdict === 'revision-mismatch') {
      log.info('[client/nav] the verdicts were out of date and have been renewed; try again');
    }
  }

  // Registry order is kept within each list. A module whose placement is neither main nor bottom
  // would not appear in the rail.
  const itemsOf = (placement: ModuleDescriptor['placement']) =>
    MODULE_REGISTRY.filter((module) => module.placement === placement).map(({ id, labelKey, icon: Icon }) => {
      const verdict = verdicts.find(({ moduleId }) => moduleId === id);
      // An entry is open just for these two kinds. A module without a verdict is marked pending
      // and stays disabled, so nothing can be entered before the verdicts are there.
      const isOpen = verdict?.kind === 'reachable' || verdict?.kind === 'ungoverned';
      return (
        <li key={id}>
          <NavItemButton
            data-testid={`nav-${id}`}
            data-verdict={verdict?.kind ?? 'pending'}
            data-reason={verdict && 'reason' in verdict ? verdict.reason : undefined}
            data-selected={id === selected}
            aria-current={id === selected ? 'page' : undefined}
            disabled={!isOpen}
            onClick={() => void enter(id)}
          >
            <ModuleMark moduleId={id} count={counts[id] ?? 0} marked={marks[id] ?? false}>
              <Icon size={22} />
            </ModuleMark>
            <span className="cvl-nav-item__label">{labelKey ? lookup(labelKey) : id}</span>
          </NavItemButton>
        </li>
      );
    });

  return (
    <nav className="cvl-nav-rail" data-testid="nav-rail" aria-label={lookup('nav.rail.label')}>
      <div className="cvl-nav-rail__brand" data-testid="nav-brand">
        <img src={LOGO_URL} width={48} height={48} alt={lookup('nav.rail.logo-alt')} draggable={false} />
      </div>
      <ul className="cvl-nav-rail__list" data-testid="nav-rail-main">
        {itemsOf('main')}
      </ul>
      <ul className="cvl-nav-rail__list cvl-nav-rail__list--bottom" data-testid="nav-rail-bottom">
        {itemsOf('bottom')}
      </ul>
    </nav>
  );
}

function isSameRevision(a: VerdictProjection, b: VerdictProjection): boolean {
  return a.snapshotRevision === b.snapshotRevision;
}

interface ModuleMarkProps {
  moduleId: ModuleId;
  count: number;
  marked: boolean;
  children: ReactNode;
}

/** A module's glyph with how much waits there, or a dot when something does. */
function ModuleMark({ moduleId, count, marked, children }: ModuleMarkProps) {
  // A count of 0 draws the bare glyph without a badge, and since the caller turns null into 0, a
  // null count shows no badge either. The dot doesn't depend on this: a module with a count of 3
  // and a mark gets both.
  const glyph =
    count > 0 ? (
      <Badge color="error" max={99} content={count} data-testid={`nav-count-${moduleId}`}>
        {children}
      </Badge>
    ) : (
      children
    );
  return (
    <span className="cvl-nav-item__icon">
      {glyph}
      {marked && (
        <span className="cvl-nav-item__dot" data-testid={`nav-dot-${moduleId}`} aria-hidden="true" />
      )}
    </span>
  );
}
