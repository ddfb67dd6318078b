import { type IpcEvent, isWhitelistedTopic, PROTOCOL_VERSION } from '@corvel/shell-contract';

export interface PublishOptions {
  /** For topics whose bursts may be merged. */
  coalesceKey?: string;
}

/** The one publisher of the main process. `Topics` maps each topic to its payload. */
export class EventBridge<Topics extends object = Record<string, unknown>> {
  private seq = 0;

  constructor(
    /** Sends an event to every live page, without waiting for any. */
    private readonly send: (event: IpcEvent) => void,
    readonly busId = `main-bus-${Date.now().toString(36)}`,
  ) {}

  publish<Topic extends keyof Topics & string>(
    topic: Topic,
    payload: Topics[Topic],
    options: PublishOptions = {},
  ): IpcEvent {
    if (!isWhitelistedTopic(topic)) throw new Error(`[event-bridge] topic not whitelisted: ${topic}`);
    const event: IpcEvent = {
      v: PROTOCOL_VERSION,
      lane: 'data',
      kind: 'event',
      source: 'main',
      topic,
      seq: this.seq++,
      sequenceScope: { kind: 'eventbus-instance', id: this.busId },
      ...(options.coalesceKey !== undefined && { coalesceKey: options.coalesceKey }),
      payload,
    };
    this.send(event);
    return event;
  }
}
