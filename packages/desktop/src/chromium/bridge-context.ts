import type { BridgeHost, ExposedApi } from '../bridge-host';
import type { ApiShape, CrossingEnd } from './crossing';
import type { MessageHead, ValueCodec } from './values';
import type { GripNews, Room } from './window-grip';

/*
 * Runs in the page's process, from its source text: it must use nothing from outside itself but its parameters and
 * the browser's own objects.
 */

export interface BridgeSettings {
  /** The client's page, without fragment: no other document gets a bridge. */
  page: string;
  socket: string;
  protocol: string;
  env: Record<string, string>;
  /** Whether keys are reported to the main process (for the developer tools only). */
  watchKeys: boolean;
}

/** What the window tells of itself, beside requests and events. */
export type WindowNews =
  | GripNews
  | { what: 'title-double-click' }
  | { what: 'focus' | 'blur' }
  | { what: 'changed'; room: Room }
  | { what: 'key'; key: string; control: boolean; meta: boolean; shift: boolean };

export type Tell = (news: WindowNews) => void;

/**
 * In the bridge's context: prepares `bridgeHost`, and gives the way to tell news of the window. Null where the
 * document isn't the client's page.
 */
export function bridgeContext(
  makeEnd: CrossingEnd,
  codec: ValueCodec,
  settings: BridgeSettings,
): Tell | null {
  if (window.top !== window || location.href.replace(/#.*/s, '') !== settings.page) return null;

  const exposed: [string, ApiShape][] = [];
  const port = document.createComment('');
  const end = makeEnd(codec, port, 'bridge');
  let started = false;
  end.onStart = () => {
    started = true;
    for (const [name, api] of exposed) end.ask({ ask: 'expose', name, api });
  };
  addEventListener(
    'corvel-page',
    () => dispatchEvent(new MouseEvent('corvel-port', { relatedTarget: port })),
    { once: true },
  );

  const describe = (api: ExposedApi): ApiShape => {
    const shape: ApiShape = {};
    for (const [name, part] of Object.entries(api)) {
      shape[name] =
        typeof part === 'object' && part !== null ? { record: describe(part) } : { item: end.give(part) };
    }
    return shape;
  };

  const calls = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, ((value: unknown) => void)[]>();
  let lastCall = 0;
  let socket: WebSocket | null = null;
  let waiting: (string | Uint8Array)[] = [];

  const post = (head: MessageHead, value: unknown): void => {
    for (const part of codec.write(head, value)) {
      if (socket?.readyState === WebSocket.OPEN) socket.send(part as string);
      else waiting.push(part);
    }
  };

  const receive = (head: MessageHead, value: unknown): void => {
    if (head.kind === 'event') {
      for (const listener of listeners.get(head.channel) ?? []) listener(value);
    } else if (head.kind === 'answer') {
      const call = calls.get(head.id);
      calls.delete(head.id);
      if (head.ok) call?.resolve(value);
      else call?.reject(new Error(String(value)));
    }
  };

  /** Called by the main process with a secret that is good for this one connection. */
  const connect = (secret: string): void => {
    const next = new WebSocket(settings.socket, [settings.protocol, secret]);
    next.binaryType = 'arraybuffer';
    const read = codec.reader(receive, (head) => {
      if (head?.kind === 'answer') receive({ ...head, ok: false }, 'the answer could not be read');
    });
    next.onmessage = (event) => {
      if (typeof event.data !== 'string') end.carry(event.data, event);
      read(event.data);
    };
    next.onopen = () => {
      socket = next;
      for (const part of waiting) next.send(part as string);
      waiting = [];
    };
    next.onclose = () => {
      if (socket !== next) return;
      socket = null;
      for (const call of calls.values()) call.reject(new Error('the connection to the main process broke'));
      calls.clear();
    };
  };

  const host: BridgeHost = {
    invoke: (channel, value) =>
      new Promise((resolve, reject) => {
        const id = ++lastCall;
        post({ kind: 'call', id, channel }, value);
        calls.set(id, { resolve, reject });
      }),
    on: (channel, listener) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    expose: (name, api) => {
      const shape = describe(api);
      exposed.push([name, shape]);
      if (started) end.ask({ ask: 'expose', name, api: shape });
    },
    env: Object.freeze(settings.env),
  };
  Object.assign(globalThis, { bridgeHost: host, corvelConnect: connect });

  const tell: Tell = (news) => post({ kind: 'window' }, news);
  addEventListener('focus', () => tell({ what: 'focus' }));
  addEventListener('blur', () => tell({ what: 'blur' }));
  const changed = () =>
    tell({
      what: 'changed',
      room: { width: screen.availWidth, height: screen.availHeight, scale: devicePixelRatio },
    });
  addEventListener('resize', changed);
  document.addEventListener('DOMContentLoaded', changed);
  document.addEventListener('visibilitychange', changed);
  // Another screen, or other settings of the same one.
  (screen as Screen & EventTarget).addEventListener('change', changed);
  if (settings.watchKeys) {
    addEventListener(
      'keydown',
      ({ key, ctrlKey, metaKey, shiftKey }) =>
        tell({ what: 'key', key, control: ctrlKey, meta: metaKey, shift: shiftKey }),
      true,
    );
  }
  return tell;
}
