/*
 * Gives a fixed reply for each request name, so that the settings can run with a BridgeStandIn in
 * place of the real bridge. Tests spread a scenario's own replies over this table, and later hand
 * the table in again to bring the plain successes back. The constants are shared: each function
 * that returns one returns the same object at every call.
 */
import type { AuthorizedPc } from '#shared/settings';
import type { Answers } from '../runtime/bridge-stand-in';

const OK = { ok: true } as const;
const CODE_SENT = { ok: true, cooldownSec: 60 } as const;

/**
 * One entry is the current computer and one has no name, so a list meets both cases. Keep it
 * short: with five entries, none of them current, the page's test expects a limit notice instead
 * of the unbinding.
 */
const SAMPLE_PCS: AuthorizedPc[] = [
  { id: 'a', name: '办公室台式机', current: false },
  { id: 'b', name: 'LAPTOP-7Q2M4K', current: true },
  { id: 'c', name: null, current: false },
];

/** For the gallery and tests: an owner whose card is verified, and to whom everything is granted. */
export const SETTINGS_ANSWERS: Answers = {
  'account.state': () => ({ authState: 'Authenticated', maskedPhone: '138****0001' }),
  'space.status': () => ({ kind: 'not-open' }),
  'conversation.status': () => ({ kind: 'ready', revision: 1 }),
  'app.getVersion': () => '1.2.0',
  'app.getSystem': () => 'Windows 10.0',
  'app.exportSupportInfo': () => ({ state: 'saved' }),
  'activation.adoptStatus': () => ({ available: false }),
  'activation.adoptLocalData': () => OK,
  'conversation.myProfile': () => ({
    ok: true,
    profile: {
      displayName: '林晓',
      company: '远山建筑设计院',
      department: null,
      title: '项目负责人',
      avatar: null,
      rev: 1,
      updatedAt: null,
    },
    onboarding: 'done',
    refreshFailed: false,
    saveUnknown: false,
  }),
  'settings.accountHandle': () => ({ handle: '2048613975' }),
  'settings.authorizedPcs': () => ({ kind: 'known', computers: SAMPLE_PCS }),
  'settings.unbindThisPc': () => ({ ok: true, pendingServerRevoke: true }),
  'settings.changePin': () => OK,
  'settings.resetPinSms': () => CODE_SENT,
  'settings.resetPin': () => OK,
  'settings.completeResetPin': () => OK,
  'settings.lossState': () => ({ kind: 'present' }),
  'settings.lossReport': () => OK,
  'settings.lossRecoverSms': () => CODE_SENT,
  'settings.lossRecover': () => OK,
  'settings.logout': () => OK,
};
