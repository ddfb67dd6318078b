import type { CvlClient } from '#shared/cvl-client';
import type { Events, EventTopic } from '#shared/events';
import { INITIAL_ATOM_VALUES } from './atoms';

type Listener = (payload: unknown, meta: unknown) => void;
type Answer = (params?: unknown) => unknown;

/** The page bridge for tests: answers every request, and sends the events that a test wants sent. */
export class BridgeStandIn {
  readonly listeners = new Map<string, Set<Listener>>();
  /** Methods asked for so far. */
  readonly requests: string[] = [];
  private readonly answers: Record<string, Answer>;
  private seq = 0;

  /** By default the page learns its own initial values, and is shown to nobody signed in. */
  constructor(answers: Record<string, Answer> = {}) {
    this.answers = {
      'account.state': () => ({ authState: 'mock', maskedPhone: null }),
      'card.presenceSnapshot': () => null,
      'notifications.unreadCount': () => 0,
      'update.getState': () => INITIAL_ATOM_VALUES['update.state'],
      'tasks.snapshot': () => INITIAL_ATOM_VALUES['tasks.state'],
      'card.preflightSnapshot': () => INITIAL_ATOM_VALUES['card.preflight'],
      'reachability.snapshot': () => INITIAL_ATOM_VALUES['policy.verdicts'],
      'overlay.snapshot': () => INITIAL_ATOM_VALUES['overlay.coordination'],
      'overlay.diagnosticsSnapshot': () => INITIAL_ATOM_VALUES['overlay.diagnostics'],
      'overlay.continuationSnapshot': () => INITIAL_ATOM_VALUES['interrupt.continuation'],
      'window.state': () => INITIAL_ATOM_VALUES['window.state'],
      'space.status': () => INITIAL_ATOM_VALUES['space.status'],
      'vault.status': () => INITIAL_ATOM_VALUES['vault.status'],
      'conversation.status': () => INITIAL_ATOM_VALUES['conversation.status'],
      ...answers,
    };
  }

  /** `seq` and `scope` as the main process would count them, unless a test says otherwise. */
  send<Topic extends EventTopic>(
    topic: Topic,
    payload: Events[Topic],
    seq = this.seq++,
    scope: { id?: string; generationId?: string } = {},
  ): void {
    const sequenceScope = { kind: 'eventbus-instance', id: 'bus', ...scope };
    for (const listener of this.listeners.get(topic) ?? []) listener(payload, { topic, seq, sequenceScope });
  }

  readonly client = new Proxy({} as CvlClient, {
    get: (_target, family: string) => (family === 'events' ? this.events : this.family(family)),
  });

  private readonly events = {
    subscribe: (topic: string, listener: Listener) => {
      const listeners = this.listeners.get(topic) ?? new Set();
      this.listeners.set(topic, listeners.add(listener));
      return () => listeners.delete(listener);
    },
  };

  private family(family: string) {
    return new Proxy(
      {},
      {
        get: (_target, name: string) => async (params?: unknown) => {
          const method = `${family}.${name}`;
          this.requests.push(method);
          const answer = this.answers[method];
          if (answer === undefined) throw new Error('[E_NO_HANDLER] no handler');
          return answer(params);
        },
      },
    );
  }
}
