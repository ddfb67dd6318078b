/*
 * Forwards each account request to the port that `account` returns at that moment. The methods
 * that take input hand `params` on exactly as received, so reading the fields is the port's part.
 * Results and rejections go back to the caller unchanged, and no state is kept here.
 */
import type { AccountPort } from '../account/account-port';
import type { Handlers } from './frame';

/** `account` is asked at each call: the host is another one once the application is ready. */
export function accountHandlers(account: () => AccountPort): Handlers<'account'> {
  return {
    'account.state': () => account().state(),
    'account.validate': () => account().validate(),
    'account.login': (params) => account().login(params),
    'account.logout': () => account().logout(),
    'account.sendRegisterSms': (params) => account().sendRegisterSms(params),
    'account.verifyRegisterSms': (params) => account().verifyRegisterSms(params),
    'account.register': (params) => account().register(params),
    'account.sendRecoverSms': (params) => account().sendRecoverSms(params),
    'account.verifyRecoverSms': (params) => account().verifyRecoverSms(params),
    'account.resetPassword': (params) => account().resetPassword(params),
  };
}
