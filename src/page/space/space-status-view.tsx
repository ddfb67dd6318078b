/*
 * Lays out the drive page from its props. The view's state picks the tone, texts and offered
 * action from tables, and a growth job can then withdraw that action before the status card is
 * built. Presses go back through the handlers, and whether an action is running or the file
 * manager failed is told by the caller, so nothing of that is kept here. Notices and the growth
 * alert stand above the status card, the engine and capacity cards below it.
 */
import { lookup } from '@corvel/i18n';
import {
  Alert,
  CheckCircleIcon,
  CircularProgress,
  InfoIcon,
  LongWait,
  PageFrame,
  SPACE_NOTICE_TEXTS,
  SPACE_STATE_PRESENTATION,
  SPACE_STATE_TEXTS,
  type SpaceStateAction,
  type SpaceView,
  StatusCard,
  WorkspaceModuleIcon,
} from '../kit';
import { useArrival } from '../lib/use-arrival';
import { CardNeed } from './card-way';
import { EngineCard } from './engine-card';
import type { SpaceGrowTaskAlert } from './growth';
import { GrowthAlert } from './growth-alert';
import { PropertiesCard } from './properties-card';
import { SPACE_ACTION_KEYS } from './space-actions';
import './space-status-view.css';

/**
 * Only `view` is required. A preview passes nothing else, so the handlers may be absent and the
 * two flags count as false.
 */
export interface SpaceStatusViewProps {
  view: SpaceView;
  /** While the drive grows; it can't be opened then. */
  growth?: SpaceGrowTaskAlert | null;
  actionBusy?: boolean;
  /**
   * Shows in place of the hint under the button, and so only while opening is the action on offer.
   */
  explorerFailed?: boolean;
  onAction?: (action: SpaceStateAction) => void;
  onOpenCapacity?: () => void;
  onViewTask?: () => void;
}

export function SpaceStatusView({
  view,
  growth,
  actionBusy = false,
  explorerFailed = false,
  onAction,
  onOpenCapacity,
  onViewTask,
}: SpaceStatusViewProps) {
  const arrival = useArrival();
  const { state } = view;
  const { tone, busy, action: offered } = SPACE_STATE_PRESENTATION[state];
  const { title, desc } = SPACE_STATE_TEXTS[state];
  // Growth takes away opening alone; a recheck that is offered stays. With null here the button
  // goes, and with it the opening hint or the file manager's failure, as both depend on `open`.
  const action = growth && offered === 'open' ? null : offered;
  const icon = <WorkspaceModuleIcon size={56} />;
  const { notice } = view;
  // A closed drive is a warning with the polite `status` role; the other notices are errors with
  // the `alert` role, which screen readers announce at once.
  const isClosed = notice === 'closed';

  // Further down, the failure paragraph has a key of its own, so React inserts a new element with
  // the `alert` role instead of rewriting the hint.
  return (
    <PageFrame
      {...arrival}
      title={lookup('space.page.title')}
      subtitle={lookup('space.page.subtitle')}
      data-testid="space-page"
      data-state={state}
    >
      <div className="cvl-space">
        {notice && (
          <Alert
            severity={isClosed ? 'warning' : 'error'}
            role={isClosed ? 'status' : 'alert'}
            data-testid="space-notice"
          >
            {lookup(SPACE_NOTICE_TEXTS[notice])}
          </Alert>
        )}
        {growth && <GrowthAlert alert={growth} onViewTask={onViewTask} />}
        <CardNeed icon={icon}>
          <StatusCard
            state={state}
            tone={tone}
            icon={icon}
            mark={
              busy ? (
                <span className="cvl-space__busy" data-testid="space-state-busy">
                  <CircularProgress size={24} />
                </span>
              ) : (
                state === 'open' && <CheckCircleIcon data-testid="space-state-check" />
              )
            }
            title={lookup(title)}
            description={lookup(desc)}
            action={
              action
                ? {
                    label: lookup(SPACE_ACTION_KEYS[action]),
                    loading: actionBusy,
                    // Without a handler the press does nothing.
                    onClick: () => onAction?.(action),
                  }
                : undefined
            }
          >
            {state === 'opening' && <LongWait text="space.opening.long" />}
            {action === 'open' &&
              (explorerFailed ? (
                <p key="failed" className="cvl-space__hint" data-tone="error" role="alert">
                  {lookup('space.error.explorer')}
                </p>
              ) : (
                <p className="cvl-space__hint">{lookup('space.action.open-hint')}</p>
              ))}
          </StatusCard>
        </CardNeed>
        <div className="cvl-space__cards">
          <EngineCard facts={view.facts} />
          <PropertiesCard view={view} onOpenCapacity={onOpenCapacity} />
        </div>
        <div className="cvl-space__usage">
          <InfoIcon />
          <div>
            <p>{lookup('space.usage.explorer')}</p>
            <p>{lookup('space.usage.boundary')}</p>
          </div>
        </div>
      </div>
    </PageFrame>
  );
}
