/*
 * Fixes for each overlay source its severity, its consequence rank and how it is shown. The source
 * list is the root: its type keys the three tables, so a new source doesn't compile until each
 * table has an entry for it. The orchestrator takes severity and rank into its incidents and
 * builds layers from the presentation, while `allowedActions` turns the background flag into
 * permitted and denied kinds of action.
 */
import type { Severity, SeverityPolicy } from '@corvel/interrupt-core';
import {
  type ActionKind,
  ALL_ACTION_KINDS,
  type ContentRef,
  type SurfaceTemplateRef,
  SYSTEM_TEMPLATE_REGISTRY,
} from '@corvel/overlay-core';

/** Who can raise an overlay. */
export const ALL_OVERLAY_SOURCES = Object.freeze([
  'preflight-blocked',
  'auth-required',
  'risk-confirmation',
  'loading-shield',
] as const);

export type OverlaySource = (typeof ALL_OVERLAY_SOURCES)[number];

const SEVERITIES: Readonly<Record<OverlaySource, Severity>> = {
  'preflight-blocked': 'fatal',
  'auth-required': 'security',
  'risk-confirmation': 'operational',
  'loading-shield': 'info',
};

export const OVERLAY_SEVERITY_POLICY: SeverityPolicy = Object.freeze({ policyVersion: 1, table: SEVERITIES });

export const CONSEQUENCE_RANK: Readonly<Record<OverlaySource, number>> = {
  'preflight-blocked': 100,
  'auth-required': 80,
  'risk-confirmation': 60,
  'loading-shield': 10,
};

export interface SourcePresentation {
  overlayKind: string;
  template: SurfaceTemplateRef;
  contentRef: ContentRef;
  blocksBackground: boolean;
}

/**
 * The content key can't be derived from the source name: `loading-shield` uses `overlay.loading`.
 */
export const SOURCE_PRESENTATION: Readonly<Record<OverlaySource, SourcePresentation>> = {
  'preflight-blocked': {
    overlayKind: 'blocking-surface',
    template: SYSTEM_TEMPLATE_REGISTRY['blocking-surface'],
    contentRef: { contentKey: 'overlay.preflight-blocked', contentVersion: 1 },
    blocksBackground: true,
  },
  'auth-required': {
    overlayKind: 'auth-gate',
    template: SYSTEM_TEMPLATE_REGISTRY['auth-gate'],
    contentRef: { contentKey: 'overlay.auth-required', contentVersion: 1 },
    blocksBackground: true,
  },
  'risk-confirmation': {
    overlayKind: 'risk-confirmation',
    template: SYSTEM_TEMPLATE_REGISTRY['risk-confirmation'],
    contentRef: { contentKey: 'overlay.risk-confirmation', contentVersion: 1 },
    blocksBackground: true,
  },
  'loading-shield': {
    overlayKind: 'loading-shield',
    template: SYSTEM_TEMPLATE_REGISTRY['loading-shield'],
    contentRef: { contentKey: 'overlay.loading', contentVersion: 1 },
    blocksBackground: false,
  },
};

const OVER_BLOCKED_BACKGROUND: readonly ActionKind[] = ['pointer', 'keyboard', 'focus', 'submit', 'dismiss'];

/**
 * For `auth-required` the flag is true: five kinds are allowed, and background use and navigation
 * are denied. For `loading-shield` it is false: everything in `ALL_ACTION_KINDS` is allowed and
 * the denied list is empty.
 */
export function allowedActions({ blocksBackground }: SourcePresentation): {
  allowedActionKinds: readonly ActionKind[];
  deniedActionKinds: readonly ActionKind[];
} {
  return blocksBackground
    ? { allowedActionKinds: OVER_BLOCKED_BACKGROUND, deniedActionKinds: ['background-interact', 'navigate'] }
    : { allowedActionKinds: ALL_ACTION_KINDS, deniedActionKinds: [] };
}
