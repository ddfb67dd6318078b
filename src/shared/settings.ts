import type { AccountActionResult } from './account';
import type { Request } from './requests';

export interface SettingsRequests {
  'settings.lossState': Request<undefined, unknown>;
  'settings.lossReport': Request<undefined, unknown>;
  'settings.lossRecoverSms': Request<undefined, unknown>;
  'settings.lossRecover': Request<unknown, unknown>;
  'settings.accountCard': Request<undefined, unknown>;
  'settings.resetPinSms': Request<undefined, unknown>;
  'settings.authorizedPcs': Request<undefined, unknown>;
  'settings.accountHandle': Request<undefined, unknown>;
  'settings.logout': Request<undefined, AccountActionResult | { ok: false; reason: 'space-close-failed' }>;
  'settings.unbindThisPc': Request<unknown, unknown>;
  'settings.resetPin': Request<unknown, unknown>;
  'settings.changePin': Request<unknown, unknown>;
  'settings.completeResetPin': Request<unknown, unknown>;
}
