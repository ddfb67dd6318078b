import {
  dispatchRequest,
  type HandlerTable,
  type IpcEvent,
  type IpcRequest,
  PROTOCOL_VERSION,
} from '@corvel/shell-contract';
import type { CvlClient, CvlClientDev } from '#shared/cvl-client';
import type { Events, EventTopic } from '#shared/events';
import type { RequestMethod, RequestParams, RequestResult } from '#shared/requests';
// biome-ignore lint/style/noRestrictedImports: stands in for the main process behind the bridge, and never ships
import { createClient } from '../../bridge/client';
import { INITIAL_ATOM_VALUES } from './atoms';

/** What the main process would answer. An answer that throws makes the call fail, as a handler's error does. */
export type Answers = {
  readonly [M in RequestMethod]?: (params: RequestParams<M>) => RequestResult<M> | Promise<RequestResult<M>>;
};

/** The page learns its own initial values, under the placeholder account. */
const FIRST_ANSWERS: Answers = {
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
};

const NO_PREVIEWS: CvlClientDev = {
  devPanel: false,
  authPreview: false,
  onboardPreview: '',
  pinDialogPreview: '',
  vaultPreview: '',
  convPreview: '',
  overviewPreview: '',
};

/**
 * For tests and the gallery: the real `cvlClient` over a main process that answers and sends what it is told to.
 * Values are copied on their way, as they are between the processes.
 */
export class BridgeStandIn {
  readonly client: CvlClient;
  private readonly calls: IpcRequest[] = [];
  private readonly living = new Set<{ topic: EventTopic }>();
  private answers: Answers;
  private receive: (event: IpcEvent) => void = () => undefined;
  private seq = 0;

  constructor(answers: Answers = {}) {
    this.answers = { ...FIRST_ANSWERS, ...answers };
    const client = createClient({
      invoke: (_channel, request) => this.serve(structuredClone(request as IpcRequest)),
      on: (_channel, listener) => {
        this.receive = listener;
      },
    });
    const subscribe: CvlClient['events']['subscribe'] = (topic, listener) => {
      const end = client.events.subscribe(topic, listener);
      const subscription = { topic };
      this.living.add(subscription);
      return () => {
        this.living.delete(subscription);
        end();
      };
    };
    this.client = { ...client, events: { subscribe } };
  }

  /** The topic of each subscription that hasn't ended. */
  get subscriptions(): EventTopic[] {
    return [...this.living].map(({ topic }) => topic);
  }

  /** Makes it the page's `cvlClient`. */
  install(flags: Partial<CvlClientDev> = {}): this {
    globalThis.cvlClient = this.client;
    globalThis.cvlClientDev = { ...NO_PREVIEWS, ...flags };
    return this;
  }

  /** From now on; other methods keep their answers. */
  answer(answers: Answers): void {
    this.answers = { ...this.answers, ...answers };
  }

  /** Methods asked for so far. */
  get requests(): string[] {
    return this.calls.map(({ method }) => method);
  }

  /** The parameters of each call of a method so far. */
  sent<M extends RequestMethod>(method: M): RequestParams<M>[] {
    return this.calls
      .filter((call) => call.method === method)
      .map(({ params }) => params as RequestParams<M>);
  }

  /** `seq` and `scope` as the main process would count them, unless a test says otherwise. */
  send<Topic extends EventTopic>(
    topic: Topic,
    payload: Events[Topic],
    seq = this.seq++,
    scope: { id?: string; generationId?: string } = {},
  ): void {
    this.receive({
      v: PROTOCOL_VERSION,
      lane: 'data',
      kind: 'event',
      source: 'main',
      topic,
      seq,
      sequenceScope: { kind: 'eventbus-instance', id: 'bus', ...scope },
      payload: structuredClone(payload),
    });
  }

  private async serve(request: IpcRequest): Promise<unknown> {
    this.calls.push(request);
    const { method, lane } = request;
    const routes = {
      [method]: { method, lane, allowedCaller: ['renderer'], timeoutClass: 'normal' },
    } as const;
    return structuredClone(
      await dispatchRequest(request, { caller: 'renderer' }, routes, this.answers as HandlerTable),
    );
  }
}
