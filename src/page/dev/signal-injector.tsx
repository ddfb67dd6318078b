/*
 * Gives a developer buttons that make the main process act as if a card, an overlay, a broker or a
 * session had changed. A constant table holds each button's label and action, and the component
 * draws it group by group. A click sends its action over the client and forgets it, so no result
 * is shown here. The last row is different: it detaches and reattaches the projection spine handed
 * in by the parent, and shows the spine's state and error.
 */
import { log } from '@corvel/log';
import type { DevInjectAction } from '#shared/card';
import type { ProjectionSpine } from '../runtime/use-projection-spine';

/**
 * The card group below makes one button per entry, and the entry is also the end of its test id:
 * 'locked' gives inject-card-locked. Renaming an entry therefore changes the action, the label and
 * the test id together.
 */
export const INJECT_CARD_STATES = Object.freeze([
  'inserted',
  'removed',
  'multi-card',
  'locked',
  'fault',
] as const);

/** What it causes comes back as events, like any other change. */
export function sendDevInject(action: DevInjectAction): void {
  // The promise isn't awaited, so the catch is what keeps a failed injection from becoming an
  // unhandled rejection. cvlClient isn't imported and has to exist as a global.
  cvlClient.dev.inject(action).catch((error: unknown) => log.error('[client/inject] 失败', error));
}

/**
 * The label is also the React key of the button, so labels must differ within a group. An
 * injection without a testId gets a button that tests must find by its label.
 */
interface Injection {
  label: string;
  action: DevInjectAction;
  testId?: string;
}

/**
 * The on and off buttons of one overlay differ in present alone; both must pass the same source
 * string to speak of the same overlay.
 */
const overlay = (source: string, present: boolean): DevInjectAction => ({ kind: 'overlay', source, present });
/**
 * Three booleans in a row are easy to swap: health(true, false, false) means that main is alive,
 * the broker is unhealthy and the control lane isn't saturated.
 */
const health = (mainAlive: boolean, overlayBrokerHealthy: boolean, controlLaneSaturated: boolean) =>
  ({ kind: 'broker-health', mainAlive, overlayBrokerHealthy, controlLaneSaturated }) as const;
/**
 * The const assertion keeps kind as a literal, which the action's type needs to tell one kind from
 * another. The pair (false, false) is the unknown session, (false, true) the one known to be
 * invalid.
 */
const session = (effectiveValid: boolean, continuityKnown: boolean) =>
  ({ kind: 'session', effectiveValid, continuityKnown }) as const;

/**
 * Groups and buttons appear in the order given here, and a group's name is its React key. Where a
 * label has an arrow, the text after it is the outcome to look for on screen; no code here checks
 * it. The extra checkpointRef in the dirty continuation is deliberate input for that case and must
 * stay.
 */
const GROUPS: readonly { name: string; injections: readonly Injection[] }[] = [
  {
    name: '卡沿',
    injections: INJECT_CARD_STATES.map((state) => ({
      label: state,
      action: { kind: 'card', state },
      testId: `inject-card-${state}`,
    })),
  },
  {
    name: '通知',
    injections: [
      {
        label: 'notifications.changed +1',
        action: { kind: 'notifications-changed' },
        testId: 'inject-notifications',
      },
    ],
  },
  {
    name: 'preflight',
    injections: [
      {
        label: 'blocked',
        action: { kind: 'preflight', blocked: true },
        testId: 'inject-preflight-blocked',
      },
      { label: 'ok', action: { kind: 'preflight', blocked: false }, testId: 'inject-preflight-ok' },
    ],
  },
  {
    name: 'overlay 源',
    injections: [
      {
        label: '+risk',
        action: overlay('risk-confirmation', true),
        testId: 'inject-overlay-risk-on',
      },
      { label: '−risk', action: overlay('risk-confirmation', false) },
      {
        label: '+loading',
        action: overlay('loading-shield', true),
        testId: 'inject-overlay-loading-on',
      },
      { label: '−loading', action: overlay('loading-shield', false) },
    ],
  },
  {
    name: 'OS modal',
    injections: [
      {
        label: '可关闭+需抢占 → 应准入',
        action: { kind: 'os-modal', programmaticallyClosable: true, requiresFatalPreemption: true },
        testId: 'inject-osmodal-ok',
      },
      {
        label: '不可关闭+需抢占 → 应拒入',
        action: { kind: 'os-modal', programmaticallyClosable: false, requiresFatalPreemption: true },
        testId: 'inject-osmodal-deny',
      },
    ],
  },
  {
    name: 'broker 健康',
    injections: [
      { label: '健康', action: health(true, true, false), testId: 'inject-broker-ok' },
      {
        label: 'broker 不健康 → main-routed-only',
        action: health(true, false, false),
        testId: 'inject-broker-degraded',
      },
      {
        label: 'main 死 → unavailable',
        action: health(false, false, true),
        testId: 'inject-broker-dead',
      },
    ],
  },
  {
    name: 'continuation',
    injections: [
      {
        label: '合法 resume',
        action: {
          kind: 'continuation',
          raw: { kind: 'eligible-resume', continuityProof: 'proof-x' },
        },
        testId: 'inject-cont-resume',
      },
      {
        label: '脏输入（多余字段）→ 应判 unknown',
        action: {
          kind: 'continuation',
          raw: { kind: 'eligible-resume', continuityProof: 'p', checkpointRef: 'EXTRA' },
        },
        testId: 'inject-cont-dirty',
      },
      { label: 'expired', action: { kind: 'continuation', raw: { kind: 'expired' } } },
    ],
  },
  {
    name: 'session',
    injections: [
      { label: 'valid', action: session(true, true) },
      { label: 'invalid', action: session(false, true) },
      { label: 'unknown', action: session(false, false) },
    ],
  },
  {
    name: '序号故障',
    injections: [
      { label: '乱序 seq', action: { kind: 'out-of-order' }, testId: 'inject-out-of-order' },
      { label: '重复 seq', action: { kind: 'duplicate' }, testId: 'inject-duplicate' },
      { label: '突发 12 条', action: { kind: 'burst', count: 12 }, testId: 'inject-burst' },
    ],
  },
];

/** Drives the main process's controllable sources. */
export function SignalInjector({ spine }: { spine: ProjectionSpine }) {
  // Both spine buttons test the same state in opposite ways, so just one of them is enabled at a
  // time. The error is compared with null, which means that even an empty message would raise the
  // alert.
  return (
    <section data-testid="signal-injector">
      <h3>信号注入器（dev 可控源 · 非真实硬件）</h3>
      {GROUPS.map(({ name, injections }) => (
        <p key={name} className="cvl-dev-panel__row">
          <span>{name}</span>
          {injections.map(({ label, action, testId }) => (
            <button key={label} type="button" data-testid={testId} onClick={() => sendDevInject(action)}>
              {label}
            </button>
          ))}
        </p>
      ))}
      <p className="cvl-dev-panel__row">
        <span>投影 spine</span>
        <button
          type="button"
          data-testid="spine-detach"
          disabled={spine.state === 'suspended'}
          onClick={spine.detach}
        >
          detach
        </button>
        <button
          type="button"
          data-testid="spine-reattach"
          disabled={spine.state !== 'suspended'}
          onClick={spine.reattach}
        >
          reattach
        </button>
        <output data-testid="spine-state">{`spine=${spine.state}`}</output>
        {spine.error !== null && <span role="alert">{` · error=${spine.error}`}</span>}
      </p>
      <p className="cvl-dev-panel__note">
        detach 后注入卡沿，页面收不到；reattach 后标题栏应立刻显示注入的状态（来自 snapshot），snapshot-pulled
        随之增加。
      </p>
    </section>
  );
}
