/*
 * Turns a surface into its content by looking up its template id in a fixed table. The template
 * reference is checked first, and an unregistered one gives an alert that names the rejected id.
 * Of the surface's own content reference only the key is used, written out as an attribute.
 */
import { lookup } from '@corvel/i18n';
import { isRegisteredTemplate, type TemplateId } from '@corvel/overlay-core';
import type { ReactNode } from 'react';
import type { OverlaySurfaceWire } from '#shared/overlay';
import { Button } from '../kit';

/** What a layer shows, chosen by its template; the texts belong to the template, not to the overlay. */
export function OverlaySurface({ surface }: { surface: OverlaySurfaceWire }) {
  const { surfaceTemplateRef, contentRef } = surface;
  const { templateId } = surfaceTemplateRef;
  // Has to come before the lookup in `CONTENTS`, where an unknown id would find no function to
  // call.
  if (!isRegisteredTemplate(surfaceTemplateRef)) {
    return (
      <div role="alert" data-template="unregistered" data-rejected-template={templateId}>
        <p>{lookup('error.ipc.phenomenon')}</p>
      </div>
    );
  }
  return (
    <div data-template={templateId} data-content-key={contentRef.contentKey}>
      {CONTENTS[templateId as TemplateId]()}
    </div>
  );
}

/**
 * The record type demands an entry for every template id. Entries are functions, so texts are
 * looked up when a surface is drawn and not when the module loads.
 */
const CONTENTS: Readonly<Record<TemplateId, () => ReactNode>> = {
  'blocking-surface': () => (
    <>
      <h2>{lookup('error.ipc.phenomenon')}</h2>
      <p>{lookup('error.ipc.cause')}</p>
      <p>{lookup('error.ipc.next')}</p>
    </>
  ),
  'auth-gate': () => (
    <>
      <h2>{lookup('auth.brand')}</h2>
      <p>{lookup('auth.tab.login')}</p>
    </>
  ),
  // Nothing can be answered yet: the main process has no request for it.
  'risk-confirmation': () => (
    <p>
      <Button size="sm" variant="filled">
        {lookup('common.continue')}
      </Button>{' '}
      <Button size="sm" variant="outline">
        {lookup('common.cancel')}
      </Button>
    </p>
  ),
  'loading-shield': () => <p>{lookup('common.loading')}</p>,
  'orphan-barrier': () => <p>{lookup('common.restricted')}</p>,
};
