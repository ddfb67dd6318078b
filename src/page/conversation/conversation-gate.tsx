/*
 * Stands in for the conversations while they are unavailable and offers an action where the status
 * has one. The status atom drives everything: it is turned into a view, the view names an action,
 * and the action either opens the PIN dialog or asks for a recheck. Answers to rechecks are not
 * used, so the panel changes only when the atom does.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useAtomValue, useRuntime } from '@corvel/page-runtime/react';
import type { ConversationStatus } from '#shared/conversation';
import { ContactsIcon, StatusCard } from '../kit';
import { useBusy } from '../lib/use-busy';
import { CardNeed } from '../space/card-way';
import { usePinGate } from '../space/use-pin-gate';
import {
  contactsGateView,
  GATE_ACTION_KEYS,
  type GateAction,
  type GateStatus,
  needsConversationPin,
} from './gate-view';

/**
 * Each entry is a function, so nothing is asked before its button is pressed. `act` looks up every
 * action but 'verify-pin' here, so a new action needs an entry.
 */
const RECHECKS = {
  'recheck-connection': () => cvlClient.space.recheckConnection(),
  'recheck-card': () => cvlClient.space.recheckStatus(),
  'recheck-contacts': () => cvlClient.conversation.recheck(),
};

export function useConversationsReady(): boolean {
  // All kinds but 'ready' come out alike as false; callers that need the reason must read the
  // status itself.
  return useAtomSelector(useRuntime().atoms.get('conversation.status'), ({ kind }) => kind === 'ready');
}

/** Why conversations can't be shown, and the one thing that helps. Draws nothing while they can. */
export function ConversationGate() {
  const status = useAtomValue(useRuntime().atoms.get('conversation.status'));
  const view = contactsGateView(status);
  const { openPin, pinDialog } = useConversationPinGate(status);
  const [busy, during] = useBusy();
  // No answer is read: the new status arrives through the atom.
  const act = (action: GateAction) => (action === 'verify-pin' ? openPin() : during(RECHECKS[action]()));
  // The dialog stands outside the condition, so it is rendered whether or not the panel is.
  return (
    <>
      {view.kind === 'status' && (
        <ContactsStatusPanel status={view.status} onAction={act} actionBusy={busy} />
      )}
      {pinDialog}
    </>
  );
}

function useConversationPinGate(status: ConversationStatus) {
  return usePinGate({
    purpose: 'view-contacts',
    verify: (pin) => cvlClient.conversation.verifyPin({ pin }),
    isNeeded: needsConversationPin(status),
  });
}

interface ContactsStatusPanelProps {
  status: GateStatus;
  onAction?: (action: GateAction) => void;
  actionBusy?: boolean;
}

export function ContactsStatusPanel({ status, onAction, actionBusy }: ContactsStatusPanelProps) {
  const { state, tone, busy, title, desc, action } = status;
  const icon = <ContactsIcon width={56} height={56} />;
  const panel = (
    <StatusCard
      className={busy ? 'cvl-after-a-moment' : undefined}
      state={state}
      tone={tone}
      busy={busy}
      icon={icon}
      title={lookup(title)}
      description={desc && lookup(desc)}
      action={
        action && {
          label: lookup(GATE_ACTION_KEYS[action]),
          // Without `onAction` the button is still drawn, but pressing it does nothing.
          onClick: () => onAction?.(action),
          loading: actionBusy,
        }
      }
    />
  );
  return (
    <CardNeed state={state} icon={icon}>
      {panel}
    </CardNeed>
  );
}
