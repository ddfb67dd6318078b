/*
 * Turns the vault's status into a panel, draws that panel and carries out what its button offers.
 * `vaultStatusView` picks the panel as plain data, and for a card problem it borrows the look of
 * the shared space states. `vaultStatusPanel` makes the card from that data and hands a click to
 * `onAction`. `useVaultStatusActions` supplies that handler, along with the PIN dialog that the
 * caller has to render.
 */
import { lookup, type TextKey } from '@corvel/i18n';
import type { SpaceStatus } from '#shared/space';
import type { VaultStatus } from '#shared/vault';
import { returnToDataCheck } from '../activation/use-way-to-data-check';
import {
  type PinPurpose,
  SPACE_STATE_PRESENTATION,
  SPACE_STATE_TEXTS,
  type SpaceStateAction,
  StatusCard,
  type StatusTone,
  spaceStatusToView,
  VaultModuleIcon,
} from '../kit';
import { useBusy } from '../lib/use-busy';
import { CardNeed } from '../space/card-way';
import { recheckSpace } from '../space/space-actions';
import { usePinGate } from '../space/use-pin-gate';

export type VaultStatusAction = 'recheck-connection' | 'recheck-card' | 'verify-pin' | 'recheck-vault';

export interface VaultStatusPanel {
  state: string;
  tone: StatusTone;
  busy: boolean;
  title: TextKey;
  desc: TextKey;
  action: VaultStatusAction | null;
}

export type VaultStatusView =
  | { kind: 'status'; status: VaultStatusPanel }
  | { kind: 'ready'; empty: boolean };

export const VAULT_FIGURE = <VaultModuleIcon size={56} />;

/**
 * 'recheck-card' and 'recheck-vault' read the same to the user but ask different things: the first
 * rechecks the space, the second the vault.
 */
const VAULT_STATUS_ACTION_KEYS: Readonly<Record<VaultStatusAction, TextKey>> = {
  'recheck-connection': 'space.action.recheck-connection',
  'recheck-card': 'space.action.recheck-status',
  'verify-pin': 'assets.action.verify-pin',
  'recheck-vault': 'space.action.recheck-status',
};

export const VAULT_LOADING_VIEW: VaultStatusPanel = {
  state: 'loading',
  tone: 'primary',
  busy: true,
  title: 'assets.state.loading.title',
  desc: 'assets.state.loading.desc',
  action: null,
};

/**
 * `vaultStatusView` doesn't return this one: an empty vault comes out of it as 'ready' with
 * `empty` true.
 */
export const VAULT_EMPTY_VIEW: VaultStatusPanel = {
  state: 'empty',
  tone: 'primary',
  busy: false,
  title: 'assets.state.empty.title',
  desc: 'assets.state.empty.desc',
  action: null,
};

const WARNINGS = {
  'pin-required': {
    title: 'assets.state.pin-required.title',
    desc: 'assets.state.pin-required.desc',
    action: 'verify-pin',
  },
  'read-failed': {
    title: 'assets.state.read-failed.title',
    desc: 'assets.state.read-failed.desc',
    action: 'recheck-vault',
  },
  unknown: {
    title: 'assets.state.unknown.title',
    desc: 'assets.state.unknown.desc',
    action: 'recheck-vault',
  },
} as const;

export function vaultStatusView(status: VaultStatus): VaultStatusView {
  switch (status.kind) {
    case 'ready':
      return { kind: 'ready', empty: status.empty };
    case 'card':
      return { kind: 'status', status: cardPanel(status.card) };
    case 'loading':
      return { kind: 'status', status: VAULT_LOADING_VIEW };
    // The kinds left here are looked up in `WARNINGS`, so 'pin-required' becomes a warning with
    // the 'verify-pin' button. A new kind in `VaultStatus` needs a case above or an entry there,
    // or it has no texts to spread.
    default:
      return {
        kind: 'status',
        status: { state: status.kind, tone: 'warning', busy: false, ...WARNINGS[status.kind] },
      };
  }
}

const OWN_CARD_TEXTS = {
  checking: { title: 'assets.state.checking.title', desc: 'assets.state.checking.desc' },
  'no-card': { title: 'assets.state.no-card.title', desc: 'assets.state.no-card.desc' },
} as const;

/** The vault needs no drive, and so never offers to open it. */
const CARD_ACTIONS: Record<SpaceStateAction, VaultStatusAction | null> = {
  'recheck-connection': 'recheck-connection',
  'recheck-status': 'recheck-card',
  open: null,
};

/**
 * Tone and busy come from the shared presentation, while 'checking' and 'no-card' get the vault's
 * own texts. An action of null stays null, and 'open' is mapped to null, so either way the panel
 * has no button.
 */
function cardPanel(card: SpaceStatus): VaultStatusPanel {
  const { state } = spaceStatusToView(card);
  const { tone, busy, action } = SPACE_STATE_PRESENTATION[state];
  const texts =
    state === 'checking' || state === 'no-card' ? OWN_CARD_TEXTS[state] : SPACE_STATE_TEXTS[state];
  return { state, tone, busy, ...texts, action: action && CARD_ACTIONS[action] };
}

/**
 * Without `onAction` the button is still drawn, but a click does nothing. `loading` tells that an
 * action is running and goes to the button; `busy` is part of the status and goes to the card.
 */
export function vaultStatusPanel(
  { state, tone, busy, title, desc, action }: VaultStatusPanel,
  onAction?: (action: VaultStatusAction) => void,
  loading = false,
  icon = VAULT_FIGURE,
) {
  const panel = (
    <StatusCard
      className={busy ? 'cvl-after-a-moment' : undefined}
      state={state}
      tone={tone}
      busy={busy}
      icon={icon}
      title={lookup(title)}
      description={lookup(desc)}
      action={
        action
          ? { label: lookup(VAULT_STATUS_ACTION_KEYS[action]), onClick: () => onAction?.(action), loading }
          : undefined
      }
    />
  );
  return (
    <CardNeed state={state} icon={icon}>
      {panel}
    </CardNeed>
  );
}

const RECHECKS = {
  'recheck-connection': () => recheckSpace('recheck-connection'),
  'recheck-card': () => recheckSpace('recheck-status'),
  'recheck-vault': async () => {
    // This recheck does look at its answer: 'unknown' and 'read-failed' lead on to the data check.
    // That step is awaited, so the promise given to `during` lasts until it has finished too.
    const { kind } = await cvlClient.vault.recheck();
    if (kind === 'unknown' || kind === 'read-failed') await returnToDataCheck();
  },
};

/** A locked card and an unknown outcome are the PIN dialog's own to tell. */
function needsPin(status: VaultStatus): boolean {
  if (status.kind !== 'card') return status.kind === 'pin-required';
  return status.card.kind === 'pin-locked' || status.card.kind === 'unknown';
}

/** Does what a panel's button offers. No answer is read: the new status arrives through the atom. */
export function useVaultStatusActions(status: VaultStatus, purpose: PinPurpose) {
  const [busy, during] = useBusy();
  const { openPin, pinDialog } = usePinGate({
    purpose,
    verify: (pin) => cvlClient.vault.verifyPin({ pin }),
    isNeeded: needsPin(status),
  });

  function onAction(action: VaultStatusAction) {
    // A click during a running recheck is dropped. 'verify-pin' has to be told apart first, since
    // `RECHECKS` has no entry for it; it opens the dialog and doesn't go through `during`.
    if (busy) return;
    if (action === 'verify-pin') openPin();
    else during(RECHECKS[action]());
  }

  return { onAction, busy, pinDialog };
}
