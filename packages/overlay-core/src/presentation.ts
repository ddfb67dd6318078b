/*
 * Describes what an overlay looks like and how it takes input: which templates exist, which
 * content is shown at what severity, and who owns the focus. The registry is built once at load
 * and frozen, and lookups go by its own keys. The rest are plain values and functions without
 * state.
 */
import type { Severity } from '@corvel/interrupt-core';

/** The closed set of surfaces that an overlay can show. */
export const SYSTEM_TEMPLATE_REGISTRY = Object.freeze({
  'auth-gate': template('auth-gate'),
  'risk-confirmation': template('risk-confirmation'),
  'blocking-surface': template('blocking-surface'),
  'orphan-barrier': template('orphan-barrier'),
  'loading-shield': template('loading-shield'),
});

export type TemplateId = keyof typeof SYSTEM_TEMPLATE_REGISTRY;

/**
 * The id is any string here, so that an unknown one can be asked about.
 */
export interface SurfaceTemplateRef {
  templateId: string;
}

function template<Id extends string>(templateId: Id): Readonly<{ templateId: Id }> {
  // Frozen one by one, because freezing the registry doesn't reach into its entries.
  return Object.freeze({ templateId });
}

export function isRegisteredTemplate({ templateId }: SurfaceTemplateRef): boolean {
  return Object.hasOwn(SYSTEM_TEMPLATE_REGISTRY, templateId);
}

export interface ContentRef {
  contentKey: string;
  contentVersion: number;
}

export interface PresentationPolicy {
  overlayKind: string;
  /** Derived by the main process; an overlay never states its own. */
  presentationSeverity: Severity;
  contentRef: ContentRef;
}

export function buildPresentationPolicy(
  overlayKind: string,
  presentationSeverity: Severity,
  contentRef: ContentRef,
): PresentationPolicy {
  return { overlayKind, presentationSeverity, contentRef };
}

export type FocusOwner = { overlayId: string } | { kind: 'none' };

/** `stack` runs from the top down. */
export function singleFocusOwner(stack: readonly { id: string }[]): FocusOwner {
  // An empty stack gives undefined here, and so no owner.
  const top = stack[0];
  return top === undefined ? { kind: 'none' } : { overlayId: top.id };
}

export interface InputPolicy {
  focusTrap: boolean;
  nonTopInert: boolean;
  escToSafeExit: boolean;
}

export const FAIL_CLOSED_INPUT_POLICY: Readonly<InputPolicy> = Object.freeze({
  focusTrap: true,
  nonTopInert: true,
  escToSafeExit: true,
});
