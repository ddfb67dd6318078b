import type { EventMeta } from '@corvel/shell-contract';
import type { Events, EventTopic } from './events';
import type { RequestMethod, RequestParams, RequestResult } from './requests';

/** A call resolves with the method's result, or fails with "[CODE] message". */
export type ClientCall<M extends RequestMethod> = [RequestParams<M>] extends [undefined]
  ? () => Promise<RequestResult<M>>
  : undefined extends RequestParams<M>
    ? (params?: RequestParams<M>) => Promise<RequestResult<M>>
    : (params: RequestParams<M>) => Promise<RequestResult<M>>;

type Family<F extends string> = {
  readonly [M in RequestMethod as M extends `${F}.${infer Name}` ? Name : never]: ClientCall<M>;
};

type LossMethod = 'lossState' | 'lossReport' | 'lossRecoverSms' | 'lossRecover';

/** What the page has instead of the outside world: `cvlClient` on its global scope. */
export interface CvlClient {
  readonly app: Omit<Family<'app'>, 'openSiteLink'> & {
    openSiteLink(key: RequestParams<'app.openSiteLink'>['key']): Promise<boolean>;
  };
  readonly tasks: Family<'tasks'>;
  readonly update: Family<'update'>;
  readonly card: Family<'card'>;
  readonly notifications: Family<'notifications'>;
  readonly nav: {
    request(
      moduleId: RequestParams<'nav.request'>['moduleId'],
      expectedSnapshotRevision: number,
    ): Promise<RequestResult<'nav.request'>>;
  };
  readonly reachability: Family<'reachability'>;
  readonly overlay: Family<'overlay'>;
  readonly window: Family<'window'>;
  readonly account: Family<'account'>;
  readonly activation: Family<'activation'>;
  readonly recovery: Family<'recovery'>;
  readonly cloud: Family<'cloud'>;
  readonly space: Family<'space'>;
  readonly cardLoss: {
    readonly state: ClientCall<'settings.lossState'>;
    readonly report: ClientCall<'settings.lossReport'>;
    readonly requestRecoverSms: ClientCall<'settings.lossRecoverSms'>;
    readonly recover: ClientCall<'settings.lossRecover'>;
  };
  readonly settings: Omit<Family<'settings'>, LossMethod>;
  readonly vault: Family<'vault'>;
  readonly conversation: Family<'conversation'>;
  readonly dev: Family<'dev'>;
  readonly events: {
    /** Gives the end of the subscription. */
    subscribe<T extends EventTopic>(
      topic: T,
      listener: (payload: Events[T], meta: EventMeta) => void,
    ): () => void;
  };
}

/** Development flags, read once when the page starts: `cvlClientDev` on its global scope. */
export interface CvlClientDev {
  readonly devPanel: boolean;
  /** Shows the signed-out screens while the placeholder account is in use. */
  readonly authPreview: boolean;
  /** Each text names the preview to show in place of the product; empty for none. */
  readonly onboardPreview: string;
  readonly pinDialogPreview: string;
  readonly vaultPreview: string;
  readonly convPreview: string;
  readonly overviewPreview: string;
}

declare global {
  var cvlClient: CvlClient;
  var cvlClientDev: CvlClientDev;
}
