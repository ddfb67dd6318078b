/*
 * Draws the overview page from a finished model and holds no state of its own beyond what
 * `useArrival` supplies. Data flows down from `model` into the cards, lists and buttons, and
 * control flows back through the actions inside the model and through `onOpenModule`. Quick
 * actions, setup, growth and summary are left out when the model lacks them, while the status, the
 * two lists and the modules are drawn each time.
 */
import { lookup } from '@corvel/i18n';
import type { ModuleId } from '#shared/modules';
import {
  Alert,
  CircularProgress,
  CloudModuleIcon,
  LongWait,
  MessagingModuleIcon,
  PageCard,
  PageFrame,
  PageSection,
  VaultModuleIcon,
  WorkspaceModuleIcon,
} from '../kit';
import { useArrival } from '../lib/use-arrival';
import { GrowthAlert } from '../space/growth-alert';
import { AttentionSection, ContinueSection } from './overview-lists';
import type { ModuleStatusLine, OverviewModel, OverviewStatus } from './overview-model';
import { ActionButton } from './overview-parts';
import { SummarySection } from './overview-summary';
import './overview-view.css';

/**
 * ModuleButton indexes this by the line's id with no fallback, so an id without an entry would
 * give an undefined component and rendering would throw. 'tasks' can be opened from the growth
 * alert but has no button here, hence no icon.
 */
const MODULE_ICONS = {
  messaging: MessagingModuleIcon,
  workspace: WorkspaceModuleIcon,
  vault: VaultModuleIcon,
  cloud: CloudModuleIcon,
};

export function OverviewView({
  model,
  onOpenModule,
}: {
  model: OverviewModel;
  onOpenModule: (id: ModuleId) => void;
}) {
  // Quick actions are keyed by their label, so no two of them may share one. The test
  // `quick.length > 0` yields false for an empty list, where a bare length would put a 0 on the
  // page.
  const { quick, setup, growth, summary } = model;
  const arrival = useArrival();
  return (
    <PageFrame
      {...arrival}
      title={lookup('nav.v12.overview')}
      tag={model.preview && lookup('overview.preview')}
      subtitle={lookup('overview.subtitle')}
      data-testid="overview-page"
      actions={
        quick.length > 0 && (
          <div className="cvl-page__actions" data-testid="ov-quick">
            {quick.map((action) => (
              <ActionButton key={action.label} action={action} />
            ))}
          </div>
        )
      }
    >
      {setup && (
        <Alert
          severity="warning"
          variant="filled"
          title={setup.title}
          data-testid="ov-setup"
          action={
            <ActionButton action={setup.action} variant="filled" color="white" data-testid="ov-setup-start" />
          }
        >
          {setup.desc}
        </Alert>
      )}
      <PageSection
        title={lookup('overview.section.status')}
        data-testid="ov-status"
        data-tone={model.status.tone}
      >
        <Status status={model.status} />
        {growth && <GrowthAlert alert={growth} onViewTask={() => onOpenModule('tasks')} />}
      </PageSection>
      <div className="cvl-overview__lists">
        <AttentionSection state={model.attention} />
        <ContinueSection state={model.continue} />
      </div>
      <PageSection title={lookup('overview.section.modules')} data-testid="ov-modules">
        <div className="cvl-overview__modules">
          {model.modules.map((line) => (
            <ModuleButton key={line.id} line={line} onClick={() => onOpenModule(line.id)} />
          ))}
        </div>
      </PageSection>
      {summary && <SummarySection summary={summary} />}
    </PageFrame>
  );
}

/**
 * The spinner and the dot are hidden from screen readers, so the title and description must carry
 * the whole meaning. Those texts sit in a polite live region, which announces a change of status,
 * while the action button stays outside it.
 */
function Status({ status: { title, desc, busy, longWait, action } }: { status: OverviewStatus }) {
  return (
    <PageCard className="cvl-overview__status">
      <span className="cvl-overview__mark" aria-hidden="true">
        {busy ? <CircularProgress size={20} /> : <span className="cvl-overview__dot" />}
      </span>
      <div className="cvl-overview__status-texts" aria-live="polite">
        <p className="cvl-overview__status-title">{title}</p>
        {desc && <p className="cvl-overview__status-desc">{desc}</p>}
        {longWait && <LongWait text={longWait} />}
      </div>
      {action && <ActionButton action={action} size="sm" data-testid="ov-status-action" />}
    </PageCard>
  );
}

function ModuleButton({
  line: { id, label, status, tone },
  onClick,
}: {
  line: ModuleStatusLine;
  onClick: () => void;
}) {
  // The capital letter matters, as JSX takes a lower-case tag for an HTML element. The icon is
  // tinted for 'success' alone: a 'warning' tone leaves it neutral, though the state text below
  // still gets 'warning'.
  const Icon = MODULE_ICONS[id];
  return (
    <button type="button" className="cvl-overview__module" onClick={onClick} data-testid={`ov-module-${id}`}>
      <span className="cvl-overview__module-icon" data-tone={tone === 'success' ? 'primary' : 'neutral'}>
        <Icon size={24} />
      </span>
      <span className="cvl-overview__row-texts">
        <span className="cvl-overview__name">{label}</span>
        <span className="cvl-overview__state" data-tone={tone}>
          {status}
        </span>
      </span>
    </button>
  );
}
