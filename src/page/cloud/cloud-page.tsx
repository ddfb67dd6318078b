/*
 * Shows the cloud space, or a panel in its place while the vault's status keeps it shut. The
 * status comes from a shared atom, and the gate decides from it on each render. The module is
 * handed to the gate as a child, so it isn't mounted, and sends no requests, before the gate lets
 * it through.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { ReactNode } from 'react';
import type { VaultStatus } from '#shared/vault';
import { SizeFormat } from '../files';
import { PageFrame } from '../kit';
import { formatDecimalBytes } from '../lib/format-bytes';
import { useVaultStatusActions, vaultStatusPanel, vaultStatusView } from '../vault/vault-status';
import { CloudModule } from './cloud-module';
import { isCloudGated } from './is-cloud-gated';
import { CLOUD_FIGURE } from './listing-parts';

/**
 * These states get a text about the cloud space; any other keeps the vault's own description.
 */
const OWN_DESCRIPTIONS: Readonly<Record<string, TextKey>> = {
  'no-card': 'cloud.state.no-card.desc',
  'pin-required': 'cloud.state.pin-required.desc',
};

export function CloudPage() {
  const status = useAtomValue(useRuntime().atoms.get('vault.status'));
  // The key mounts the module anew when the kind of status changes, which drops its route and all
  // page state.
  return (
    <CloudGate status={status}>
      <SizeFormat value={formatDecimalBytes}>
        <CloudModule key={status.kind} />
      </SizeFormat>
    </CloudGate>
  );
}

/** Stands before the cloud space while the card or its PIN keeps it shut. */
function CloudGate({ status, children }: { status: VaultStatus; children: ReactNode }) {
  const { onAction, busy, pinDialog } = useVaultStatusActions(status, 'view-cloud');
  const view = vaultStatusView(status);
  const panel = isCloudGated(status) && view.kind === 'status' ? view.status : null;
  // The dialog stands outside the choice between panel and content, so a switch between them
  // doesn't unmount it.
  return (
    <>
      {panel ? (
        <PageFrame title={lookup('nav.v12.cloud')} subtitle={lookup('cloud.desc')} data-testid="cloud-gate">
          {vaultStatusPanel(
            { ...panel, desc: OWN_DESCRIPTIONS[panel.state] ?? panel.desc },
            onAction,
            busy,
            CLOUD_FIGURE,
          )}
        </PageFrame>
      ) : (
        children
      )}
      {pinDialog}
    </>
  );
}
