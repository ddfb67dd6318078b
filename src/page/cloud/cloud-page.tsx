import { lookup, type TextKey } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import type { ReactNode } from 'react';
import type { VaultStatus } from '#shared/vault';
import { SizeFormat } from '../files';
import { PageFrame, PinVerifyDialog, StatusCard } from '../kit';
import { formatDecimalBytes } from '../lib/format-bytes';
import { useVaultStatusActions, VAULT_STATUS_ACTION_KEYS, vaultStatusView } from '../vault/vault-status';
import { CloudModule } from './cloud-module';
import { isCloudGated } from './is-cloud-gated';
import { CLOUD_FIGURE } from './listing-parts';

const OWN_DESCRIPTIONS: Readonly<Record<string, TextKey>> = {
  'no-card': 'cloud.state.no-card.desc',
  'pin-required': 'cloud.state.pin-required.desc',
};

export function CloudPage() {
  const status = useAtomSelector(useRuntime().atoms.get('vault.status'), (value) => value);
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
  const { onAction, busy, pin } = useVaultStatusActions();
  const view = vaultStatusView(status);
  const panel = isCloudGated(status) && view.kind === 'status' ? view.status : null;
  const action = panel?.action;
  return (
    <>
      {panel ? (
        <PageFrame title={lookup('nav.v12.cloud')} subtitle={lookup('cloud.desc')} data-testid="cloud-gate">
          <StatusCard
            state={panel.state}
            tone={panel.tone}
            busy={panel.busy}
            icon={CLOUD_FIGURE}
            title={lookup(panel.title)}
            description={lookup(OWN_DESCRIPTIONS[panel.state] ?? panel.desc)}
            action={
              action
                ? {
                    label: lookup(VAULT_STATUS_ACTION_KEYS[action]),
                    loading: busy,
                    onClick: () => onAction(action),
                  }
                : undefined
            }
          />
        </PageFrame>
      ) : (
        children
      )}
      <PinVerifyDialog purpose="view-cloud" {...pin.dialog} />
    </>
  );
}
