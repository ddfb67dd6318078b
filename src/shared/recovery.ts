import type { Request } from './requests';

export interface RecoveryRequests {
  'recovery.sendSms': Request<undefined, unknown>;
  'recovery.current': Request<undefined, unknown>;
  'recovery.entry': Request<undefined, unknown>;
  'recovery.verify': Request<undefined, unknown>;
  'recovery.submit': Request<unknown, unknown>;
}
