/*
 * Shows which computers the card has authorized and offers to unbind this one. The card's status
 * decides first: without a verified card the list gives way to the status row. The authorized
 * computers are read once here, and both the list and the unbinding section work from that result,
 * so they can't disagree about this computer.
 */
import { lookup } from '@corvel/i18n';
import { useAtomSelector, useRuntime } from '@corvel/page-runtime/react';
import { MAX_AUTHORIZED_PCS } from '#shared/settings';
import { Alert, ComputerIcon, Verbatim } from '../../kit';
import { useHardwarePinDialog } from '../../space/use-hardware-pin-dialog';
import { useCardStatusView } from '../card-status-view';
import { Lead, Note, SettingsItem, SettingsSection, StatusLine } from '../parts/layout';
import './card.css';
import { CardStatusRow, VerifyPinButton } from './card-status-row';
import { UnbindThisPc } from './unbind-this-pc';
import { type AuthorizedPcsState, holdsThisPc, useAuthorizedPcs } from './use-authorized-pcs';

export function ComputersSettings() {
  // The selector reduces the status to a boolean, as the page needs nothing else of it.
  const spaceOpen = useAtomSelector(useRuntime().atoms.get('space.status'), ({ kind }) => kind === 'open');
  const view = useCardStatusView();
  // Takes the verification from the same view that picks the branch below, so the read and the
  // display follow one status.
  const pcs = useAuthorizedPcs(view.verified);
  // The dialog is rendered at the end of the page and opened by the verify button, which appears
  // only while the PIN state is 'required'. A locked card or one waiting for a new PIN gets no
  // such button.
  const { openPin, pinDialog } = useHardwarePinDialog();
  return (
    <SettingsItem data-testid="settings-computers">
      <SettingsSection titleKey="settings.hw.section.computers">
        {view.verified ? (
          <AuthorizedPcList view={pcs} />
        ) : (
          <CardStatusRow view={view} noteKey="settings.hw.computers-unavailable" />
        )}
      </SettingsSection>
      <UnbindThisPc
        offered={holdsThisPc(pcs)}
        spaceOpen={spaceOpen}
        wayBack={view.pin === 'required' && <VerifyPinButton onClick={openPin} testId="unbind-pc-verify" />}
      />
      {pinDialog}
    </SettingsItem>
  );
}

/**
 * Narrows the state step by step: waiting, then no usable answer, then the known list. 'idle'
 * shows the loading text as well, since this component is rendered only for a verified card.
 */
function AuthorizedPcList({ view }: { view: AuthorizedPcsState }) {
  if (view.kind === 'idle' || view.kind === 'loading') {
    return <Note data-testid="pc-loading">{lookup('settings.v12.loading')}</Note>;
  }
  // Whatever isn't 'known' by now gets one warning, without a count, so that a failed read doesn't
  // look like an empty list.
  if (view.kind !== 'known') {
    return (
      <StatusLine tone="warning" data-testid="pc-unknown">
        {lookup('settings.hw.computers-unknown')}
      </StatusLine>
    );
  }
  // An empty list still gets its count of 0 and the line about this computer; only the list
  // element is left out. A computer without a name gets a substitute text.
  const { computers } = view;
  return (
    <>
      <Lead data-testid="pc-count">{lookup('settings.pc.count', { n: computers.length })}</Lead>
      {computers.length > 0 && (
        <ul
          className="cvl-settings-lines cvl-settings-well"
          aria-label={lookup('settings.pc.list')}
          data-testid="pc-list"
        >
          {computers.map(({ id, name, current }) => (
            <li key={id} className="cvl-computer">
              <ComputerIcon />
              <Verbatim>{name || lookup('settings.pc.unnamed')}</Verbatim>
              {current && <span className="cvl-computer__tag">{lookup('settings.pc.current')}</span>}
            </li>
          ))}
        </ul>
      )}
      <ThisPc authorized={holdsThisPc(view)} full={computers.length >= MAX_AUTHORIZED_PCS} />
    </>
  );
}

/**
 * The order matters: being authorized is tested before the limit. If the list is full and this
 * computer is on it, the success line shows and not the warning. With room left and this computer
 * missing, the rules for adding it appear.
 */
function ThisPc({ authorized, full }: { authorized: boolean; full: boolean }) {
  if (authorized) {
    return (
      <StatusLine tone="success" data-testid="pc-current-ok">
        {lookup('settings.pc.current-authorized')}
      </StatusLine>
    );
  }
  if (full) {
    return (
      <Alert severity="warning" title={lookup('settings.pc.limit.title')} data-testid="pc-limit">
        {lookup('settings.pc.limit.desc')}
      </Alert>
    );
  }
  return (
    <div data-testid="pc-setup">
      <Note>{lookup('settings.pc.rule1')}</Note>
      <Note>{lookup('settings.pc.rule2')}</Note>
    </div>
  );
}
