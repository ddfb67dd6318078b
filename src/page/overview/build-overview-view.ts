/*
 * Assembles the home page's model from the areas' shares and the page's actions in one synchronous
 * pass. Each section is filled by its own helper, so a share that is loading or has failed touches
 * just the sections that read it. The quick actions and the continue list both end by giving the
 * primary mark to their first entry, which therefore depends on the order in which the parts are
 * joined. Nothing is kept between calls, so the caller may add to the returned object.
 */
import { capacityTaskView, type Growth } from '../space/growth';
import {
  actionOf,
  type ContinueItem,
  type ModuleStatusLine,
  moduleStatusLine,
  type OverviewAction,
  type OverviewActions,
  type OverviewModel,
  type OverviewSectionState,
  type OverviewSummary,
} from './overview-model';
import { type CloudShare, cloudModuleState, cloudQuotaSummary } from './shares/cloud-share';
import {
  buildAttentionItems,
  type ConversationShare,
  conversationModuleState,
  conversationWork,
} from './shares/conversation-share';
import {
  buildStatusCard,
  type SpaceShare,
  spaceModuleState,
  spaceSummary,
  spaceWork,
} from './shares/space-share';
import { type TasksShare, tasksWork } from './shares/tasks-share';
import { type VaultShare, vaultModuleState, vaultSummary } from './shares/vault-share';

export interface OverviewInputs extends SpaceShare {
  /** The job that is making the drive larger just now. */
  growth: Growth | null;
  fileTasks: TasksShare;
  conv: ConversationShare;
  vault: VaultShare;
  cloud: CloudShare;
}

/** Puts the areas' shares in their places. */
export function buildOverviewView(inputs: OverviewInputs, actions: OverviewActions): OverviewModel {
  return {
    quick: buildQuickActions(inputs, actions),
    growth: inputs.growth ? capacityTaskView(inputs.growth, null) : undefined,
    status: buildStatusCard(inputs, actions),
    attention: buildAttentionItems(inputs.conv, actions),
    continue: buildContinueItems(inputs, actions),
    modules: buildModuleStatuses(inputs),
    summary: buildOverviewSummary(inputs),
  };
}

function buildQuickActions(
  { conv, space, growth, vault }: OverviewInputs,
  actions: OverviewActions,
): OverviewAction[] {
  // A condition that doesn't hold leaves `false` in its place, and the index is taken after those
  // are filtered out. With conversations loading and a drive that isn't open, opening the drive
  // moves to index 0 and becomes primary.
  return [
    conv.status.kind === 'ready' && actionOf('conv.start', actions.startConversation),
    space.kind === 'not-open' && !growth && actionOf('space.action.open', actions.openSpace),
    vault.status.kind === 'ready' && actionOf('assets.import.title', actions.importAssets),
  ]
    .filter((action) => action !== false)
    .map((action, index) => ({ ...action, primary: index === 0 }));
}

function buildContinueItems(
  { space, fileTasks, conv }: OverviewInputs,
  actions: OverviewActions,
): OverviewSectionState<ContinueItem[]> {
  const known = [...spaceWork(space, actions), ...tasksWork(fileTasks, actions)];
  const work = conversationWork(conv, actions);
  if (work.kind !== 'ready') {
    // Open conversations answer in a moment: the list comes whole, rather than growing under the pointer.
    const isImminent = conv.status.kind === 'ready' && work.kind === 'loading';
    // With no drive or job rows, the state of the conversations speaks for the whole section. With
    // some, they are shown as partial, unless the conversations are ready and just their work is
    // still loading.
    return known.length === 0 || isImminent ? work : { kind: 'ready', data: known, partial: true };
  }
  // The sources are joined before `primary` is set again, so one row at most carries it, whatever
  // the parts had set.
  const data = [...known, ...work.data].map((item, index) => ({
    ...item,
    action: { ...item.action, primary: index === 0 },
  }));
  return { kind: 'ready', data, partial: fileTasks.partial };
}

function buildModuleStatuses(inputs: OverviewInputs): ModuleStatusLine[] {
  const { conv, vault, cloud } = inputs;
  return [
    moduleStatusLine('messaging', conversationModuleState(conv)),
    moduleStatusLine('workspace', spaceModuleState(inputs)),
    moduleStatusLine('vault', vaultModuleState(vault)),
    moduleStatusLine('cloud', cloudModuleState(cloud)),
  ];
}

function buildOverviewSummary(inputs: OverviewInputs): OverviewSummary | null {
  const { vault, cloud } = inputs;
  const parts = { space: spaceSummary(inputs), assets: vaultSummary(vault), cloud: cloudQuotaSummary(cloud) };
  // An absent part is falsy, but a vault with a count of 0 is an object and still keeps the
  // summary up.
  return Object.values(parts).some(Boolean) ? parts : null;
}
