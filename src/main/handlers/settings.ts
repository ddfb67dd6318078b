/*
 * Answers the page's settings requests about login, card PIN, authorised computers and loss
 * reports. Each handler checks what it needs first, then passes text taken from the untyped
 * parameters to the account or activation host. Logout, unbinding and a PIN change go ahead only
 * when no drive is mounted, and end with a refusal otherwise. Operations that end the card's login
 * make the space host forget its verification, so later requests that need a verified serial are
 * refused until the PIN is entered again.
 */
import { log } from '@corvel/log';
import { CARD_PIN_RE } from '#shared/card-pin';
import type { AccountPort } from '../account/account-port';
import type { CardSettings } from '../activation/activation-host';
import { strOf } from '../fields';
import type { SpacePort } from '../space/client-space';
import type { WiredSpace } from '../space/wiring';
import type { Handlers } from './frame';

export interface SettingsHosts {
  /**
   * Account and activation are asked for at each request, because the composition root replaces
   * both hosts after this table is built. A reference kept here would go on serving the
   * placeholder.
   */
  account: () => Pick<AccountPort, 'logout'>;
  activation: () => CardSettings;
  space: Pick<WiredSpace, 'mounted' | 'verifiedSerial' | 'isUnderMaintenance'> & {
    host: Pick<SpacePort, 'status' | 'cardAccess' | 'forgetVerification' | 'recheckStatus'>;
  };
}

const NOT_READY = { ok: false, reason: 'not-ready' } as const;
const SPACE_CLOSE_FAILED = { ok: false, reason: 'space-close-failed' } as const;

export function settingsHandlers({ account, activation, space }: SettingsHosts): Handlers<'settings'> {
  const { host, mounted } = space;
  /** Not before this computer is set up for the card, unless a reset without an answer keeps setup from its end. */
  const awaitsPin = () => {
    const access = host.cardAccess();
    // Status needs-setup with newPinDue false gives false, so both reset requests answer
    // not-ready. With newPinDue true they pass whatever the status is.
    return access.kind === 'pin-required' && (access.newPinDue || host.status().kind !== 'needs-setup');
  };

  /** Whether no drive stands afterwards. */
  async function closeSpace(failureLine: string): Promise<boolean> {
    // A failed close is logged and not thrown. The answer comes from looking at the drive again,
    // so a close that raised an error but left no drive still counts as closed.
    if (mounted.drive() !== null) await mounted.close().catch((error) => log.error(failureLine, error));
    return mounted.drive() === null;
  }

  /** The card's login is over, so the PIN that was verified counts no more. */
  function askForPinAgain(): void {
    host.forgetVerification();
    void host.recheckStatus();
  }

  return {
    'settings.logout': async () => {
      // Used twice: before the logout, and again in `finally`, which also runs when the logout
      // rejects. The second result is not looked at, since `finally` hands on the logout's own
      // outcome.
      const close = () => closeSpace('[settings] 退出登录前关闭加密空间失败');
      if (!(await close())) return SPACE_CLOSE_FAILED;
      // An opening may begin until the account is gone.
      return account().logout().finally(close);
    },
    'settings.accountCard': async () => ({ kind: await activation().accountCard() }),
    'settings.accountHandle': async () => ({
      handle: space.verifiedSerial() === null ? null : await activation().accountHandle(),
    }),

    'settings.authorizedPcs': () => {
      const cardSn = space.verifiedSerial();
      return cardSn === null ? { kind: 'not-verified' } : activation().listAuthorizedPcs(cardSn);
    },
    'settings.unbindThisPc': async (params) => {
      // Read before the drive closes and kept, so the unbinding names the card that was verified
      // when the request came in.
      const cardSn = space.verifiedSerial();
      if (cardSn === null) return NOT_READY;
      if (!(await closeSpace('[settings] 解除这台电脑前关闭加密空间失败'))) return SPACE_CLOSE_FAILED;
      const pin = strOf(params, 'pin');
      const result = await activation().unbindThisPc(cardSn, pin);
      // A failure counts as having reached the card if the PIN had the right form and the reason
      // is not not-ready. A PIN that fails the pattern therefore leaves the verification as it
      // was.
      const reachedCard = result.ok || (CARD_PIN_RE.test(pin) && result.reason !== 'not-ready');
      if (reachedCard) askForPinAgain();
      return result;
    },

    'settings.changePin': async (params) => {
      const cardSn = space.verifiedSerial();
      if (cardSn === null) return NOT_READY;
      // In these states the handler closes nothing itself: a mounted drive gives space-open. In
      // any other state, a drive that still stands is closed here first.
      const isWanted = space.isUnderMaintenance() || ['open', 'opening'].includes(host.status().kind);
      // Whoever has pulled the card for this waits for the drive to close, however long that takes.
      const isClosed = isWanted
        ? mounted.drive() === null
        : await closeSpace('[settings] 修改PIN前关闭加密空间失败');
      if (!isClosed) return { ok: false, reason: 'space-open' };
      const result = await activation().changePin(
        cardSn,
        strOf(params, 'currentPin'),
        strOf(params, 'newPin'),
      );
      // Locked and unknown drop the verification just as success does. Other failures keep it, so
      // the next attempt still finds a verified serial.
      if (result.ok || result.reason === 'locked' || result.reason === 'unknown') askForPinAgain();
      return result;
    },
    'settings.resetPinSms': () => (awaitsPin() ? activation().resetPinSms() : NOT_READY),
    'settings.resetPin': (params) =>
      awaitsPin() ? activation().resetPin(strOf(params, 'smsCode'), strOf(params, 'password')) : NOT_READY,
    'settings.completeResetPin': async (params) => {
      const result = await activation().completeResetPin(strOf(params, 'pin'));
      if (result.ok) askForPinAgain();
      return result;
    },

    'settings.lossState': () => activation().lossState(),
    'settings.lossReport': () => activation().lossReport(),
    'settings.lossRecoverSms': () => activation().lossRecoverSms(),
    'settings.lossRecover': async (params) => {
      const result = await activation().lossRecover(strOf(params, 'smsCode'), strOf(params, 'password'));
      // A recovery keeps the verification and only has the status looked at again, without holding
      // up the answer.
      if (result.ok) void host.recheckStatus();
      return result;
    },
  };
}
