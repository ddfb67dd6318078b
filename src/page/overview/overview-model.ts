/*
 * Defines what the home page is made of, as plain data with callbacks, so that the live builder
 * and the sample can fill the same view. `actionOf` and `moduleStatusLine` turn text keys into
 * text while the model is being built. A section that may be unreadable is a union on `kind`, and
 * its rows can be reached only once `kind` is `ready`.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { ConversationTarget, StatusTone } from '../kit';
import type { CardRecheck } from '../settings/card-status-view';
import type { CapacityAlert } from '../space/capacity-alert';
import type { SpaceGrowTaskAlert } from '../space/growth';

/** What the page's buttons do. A button is busy for as long as a promise that it got is open. */
export interface OverviewActions {
  verifyPin: () => void;
  recheck: (kind: CardRecheck) => Promise<unknown>;
  openSpace: () => Promise<unknown>;
  startConversation: () => void;
  openMessaging: (target?: ConversationTarget) => void;
  openTasks: () => void;
  importAssets: () => void;
  openWorkspace: () => void;
  openProfileSettings: () => void;
}

// Every text below has been looked up.

export interface OverviewAction {
  label: string;
  /**
   * Its result matters: a returned promise keeps the button busy until it settles. Without a
   * handler, a press does nothing.
   */
  onClick?: () => unknown;
  primary?: boolean;
}

/** `need`: what the card lacks that has to do with it. */
export type OverviewAbsence = { kind: 'loading' | 'failed' } | { kind: 'restricted'; need: string };

export type OverviewSectionState<Data> =
  | OverviewAbsence
  /** `partial`: something may be missing that couldn't be read. */
  | { kind: 'ready'; data: Data; partial?: boolean };

export interface OverviewStatus {
  tone: StatusTone;
  title: string;
  desc?: string;
  busy: boolean;
  /** Why what is going on can take longer. */
  longWait?: TextKey;
  action?: OverviewAction;
}

export interface AttentionItem {
  key: 'requests' | 'unread' | 'marked' | 'problems';
  label: string;
  /**
   * Null means that the number isn't known, which is not the same as 0.
   */
  value: number | null;
  unit?: string;
  /** Why there is no value. */
  note?: string;
  action?: OverviewAction;
}

export interface ContinueItem {
  id: string;
  type: string;
  /** A person's or a file's name. */
  object?: string;
  stage: string;
  tone?: StatusTone;
  time?: string;
  action: OverviewAction;
}

export interface ModuleStatusLine {
  id: keyof typeof MODULE_LABELS;
  label: string;
  status: string;
  tone: StatusTone;
}

/**
 * A part left out gets no card, whereas `closed` and `failed` keep the card and put a text where
 * the figure would be.
 */
export interface OverviewSummary {
  space?:
    | { kind: 'known'; text: string; percent: number; alert: CapacityAlert | null }
    | { kind: 'closed'; text: string };
  assets?: { count: number; storage: { lines: string[]; alert: CapacityAlert | null } | null };
  cloud?: { kind: 'known'; text: string; percent: number; full: boolean } | { kind: 'failed'; text: string };
}

export interface OverviewModel {
  /**
   * Set by the sample. The live builder leaves it out, as it does `setup`, which the page adds
   * afterwards.
   */
  preview?: boolean;
  quick: OverviewAction[];
  setup?: { title: string; desc: string; action: OverviewAction };
  growth?: SpaceGrowTaskAlert;
  status: OverviewStatus;
  attention: OverviewSectionState<AttentionItem[]>;
  continue: OverviewSectionState<ContinueItem[]>;
  modules: ModuleStatusLine[];
  summary: OverviewSummary | null;
}

export const actionOf = (label: TextKey, onClick?: () => unknown): OverviewAction => ({
  label: lookup(label),
  onClick,
});

/**
 * Its keys are the module ids: `ModuleStatusLine` takes its `id` type from here, so a new module
 * starts with a new key.
 */
const MODULE_LABELS = {
  messaging: 'nav.v12.messaging',
  workspace: 'nav.v12.workspace',
  vault: 'nav.v12.vault',
  cloud: 'nav.v12.cloud',
} as const;

/**
 * Text and tone are kept as a pair, so a caller names a state and can't combine its text with the
 * tone of another.
 */
const MODULE_STATES = {
  enter: { text: 'overview.module.enter', tone: 'success' },
  open: { text: 'overview.module.open', tone: 'success' },
  unknown: { text: 'overview.module.unknown', tone: 'neutral' },
  unavailable: { text: 'overview.module.unavailable', tone: 'warning' },
  hidden: { text: 'overview.module.hidden', tone: 'warning' },
} as const;

export type ModuleState = keyof typeof MODULE_STATES;

export function moduleStatusLine(id: keyof typeof MODULE_LABELS, state: ModuleState): ModuleStatusLine {
  const { text, tone } = MODULE_STATES[state];
  return { id, label: lookup(MODULE_LABELS[id]), status: lookup(text), tone };
}
