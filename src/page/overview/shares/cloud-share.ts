/*
 * Reads the cloud's status and derives from it how the module is offered and what the quota line
 * says. `useCloudShare` yields the one value that both plain functions take, so they stay free of
 * hooks and must cope with an answer that is absent, failed or restricted.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import type { CloudStatus } from '#shared/cloud';
import { isCloudGated } from '../../cloud/is-cloud-gated';
import { usedPercent } from '../../kit';
import { formatDecimalBytes } from '../../lib/format-bytes';
import { type Answer, useAnswer } from '../../lib/use-answer';
import type { ModuleState, OverviewSummary } from '../overview-model';

export type CloudShare = Answer<CloudStatus> | 'restricted';

export function useCloudShare(): CloudShare {
  // Hooks must run on every render, so the gate changes the key to null instead of skipping the
  // call. Its result is checked again on return, so a gated cloud is 'restricted' whatever
  // `status` holds.
  const isGated = useAtomSelector(useRuntime().atoms.get('vault.status'), isCloudGated);
  const status = useAnswer(isGated ? null : 'verified', () => cvlClient.cloud.status());
  return isGated ? 'restricted' : status;
}

const MODULE_STATES: Readonly<Record<CloudStatus['kind'] | 'failed' | 'restricted', ModuleState>> = {
  ready: 'enter',
  failed: 'unavailable',
  offline: 'unavailable',
  'provision-unknown': 'unavailable',
  restricted: 'hidden',
  'no-card': 'hidden',
  'not-provisioned': 'hidden',
};

export function cloudModuleState(cloud: CloudShare): ModuleState {
  if (cloud === null) return 'unknown';
  return MODULE_STATES[typeof cloud === 'string' ? cloud : cloud.kind];
}

/**
 * Offline or failed clouds still get a line saying so; hidden and unanswered ones get none.
 */
export function cloudQuotaSummary(cloud: CloudShare): OverviewSummary['cloud'] {
  if (cloud === null || cloudModuleState(cloud) === 'hidden') return undefined;
  const quota = typeof cloud === 'object' && cloud.kind === 'ready' ? cloud.quota : null;
  // Reserved bytes count towards the percentage but not the text: with 1e9 used, 1e9 reserved and
  // 5e9 in total, the percentage is taken from 2e9 while the text says 1e9.
  const percent = quota && usedPercent(quota.usedBytes + quota.reservedBytes, quota.totalBytes);
  if (quota === null || percent === null) return { kind: 'failed', text: lookup('cloud.quota.failed') };
  const sizes = { used: formatDecimalBytes(quota.usedBytes), total: formatDecimalBytes(quota.totalBytes) };
  return { kind: 'known', text: lookup('cloud.quota.used', sizes), percent, full: quota.availableBytes <= 0 };
}
