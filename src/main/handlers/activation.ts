/*
 * Passes the setup requests of the page to the activation host, and keeps the space host in step
 * with what setup does to the card. The plain requests are only forwarded. Those that can change
 * the card's login or the space look at the result first, then tell the space host to forget the
 * PIN verification, recheck its status or refresh, and return the result unchanged.
 */
import type { ActivationHost } from '../activation/activation-host';
import { fieldOf, strOf } from '../fields';
import type { ClientSpace } from '../space/client-space';
import type { Handlers } from './frame';

interface ActivationHosts {
  /** Asked at each call: the host is another one once the application is ready. */
  activation: () => ActivationHost;
  space: Pick<ClientSpace, 'host' | 'verifiedSerial'>;
}

/**
 * Setup logs the card out before it checks a PIN. After any answer but these, a PIN that was verified for the card's
 * data counts no more: that data could not be read, nor the PIN be entered again.
 */
const LOGIN_UNTOUCHED: ReadonlySet<string> = new Set([
  'invalid',
  'card-changed',
  'consent-required',
  'pin-expired',
]);

export function activationHandlers({ activation, space }: ActivationHosts): Handlers<'activation'> {
  return {
    'activation.detect': () => activation().detect(),
    'activation.preparePin': () => activation().preparePin(),
    'activation.setPin': (params) => activation().setPin(strOf(params, 'pin')),
    'activation.verifyPin': async (params) => {
      const result = await activation().verifyPin(strOf(params, 'pin'));
      // A correct PIN keeps the verification, and so does a failure listed in the set:
      // 'card-changed' leaves it alone, while a reason outside the set drops it.
      if (!result.ok && !LOGIN_UNTOUCHED.has(result.reason)) space.host.forgetVerification();
      return result;
    },
    'activation.summary': () => activation().summary(),
    'activation.reset': () => void activation().reset(),
    'activation.recoveryDisclosure': () => activation().recoveryDisclosure(),
    'activation.confirmRecoveryDisclosure': () => activation().confirmRecoveryDisclosure(),
    'activation.recoveryReadiness': () => activation().recoveryReadiness(),
    'activation.recoverySendSms': () => activation().recoverySendSms(),
    'activation.recoveryVerifyDelivery': (params) =>
      activation().recoveryVerifyDelivery(textOrDigits(params, 'smsCode')),
    'activation.progress': () => activation().progress(),
    'activation.activate': async () => {
      const result = await activation().activate();
      // Success forgets the verification here too, unlike in verifyPin. It is forgotten before the
      // recheck below starts, so the recheck doesn't begin with the old one.
      if (result.ok || !LOGIN_UNTOUCHED.has(result.reason)) space.host.forgetVerification();
      // Not awaited: the answer goes back without waiting for the recheck.
      if (result.ok) void space.host.recheckStatus();
      return result;
    },
    'activation.precheckSpace': () => activation().precheckSpace(),
    'activation.buildSpace': async (params) => {
      const capacityGb = Number(textOrDigits(params, 'capacityGb'));
      const result = await activation().buildSpace({ capacityGb, drive: strOf(params, 'drive') });
      if (result.ok) void space.host.recheckStatus();
      return result;
    },
    'activation.adoptStatus': () => activation().adoptStatus(space.verifiedSerial()),
    'activation.adoptLocalData': async () => {
      const result = await activation().adoptPendingLocalData(space.verifiedSerial());
      if (result.ok) space.host.refresh();
      return result;
    },
  };
}

function textOrDigits(params: unknown, name: string): string {
  const value = fieldOf(params, name);
  // Pages may send digits as a number: 64 becomes '64'. Leading zeros survive only when the field
  // was sent as text.
  return typeof value === 'number' ? String(value) : strOf(params, name);
}
