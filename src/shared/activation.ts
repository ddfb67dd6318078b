import type { Request } from './requests';

export interface ActivationRequests {
  'activation.detect': Request<undefined, unknown>;
  'activation.preparePin': Request<undefined, unknown>;
  'activation.reset': Request<undefined, unknown>;
  'activation.summary': Request<undefined, unknown>;
  'activation.recoveryDisclosure': Request<undefined, unknown>;
  'activation.confirmRecoveryDisclosure': Request<undefined, unknown>;
  'activation.recoveryReadiness': Request<undefined, unknown>;
  'activation.recoverySendSms': Request<undefined, unknown>;
  'activation.adoptLocalData': Request<undefined, unknown>;
  'activation.adoptStatus': Request<undefined, unknown>;
  'activation.activate': Request<undefined, unknown>;
  'activation.progress': Request<undefined, unknown>;
  'activation.precheckSpace': Request<undefined, unknown>;
  'activation.setPin': Request<unknown, unknown>;
  'activation.verifyPin': Request<unknown, unknown>;
  'activation.recoveryVerifyDelivery': Request<unknown, unknown>;
  'activation.buildSpace': Request<unknown, unknown>;
}
