import {
  type CardAdapter,
  type CardAdapterOptions,
  type CardSession,
  createCardAdapter,
} from '@corvel/card-adapter';
import {
  createNativeHostBindingFactory,
  type NativeHostBinding,
  type SpawnNativeHost,
} from '@corvel/native-card';
import { hasLetterTable } from '@corvel/windows-files';

export type SupervisorState = 'stub' | 'absent' | 'starting' | 'ready';

export interface SupervisorOptions {
  /** Without it no card host can be started, and there never is a card. */
  spawn?: SpawnNativeHost;
  /** What `status` calls the kind of process that the card host runs in. */
  mode?: string;
  eventSink?: CardAdapterOptions['eventSink'];
}

/** Starts the card host when it is first needed, and owns the client's one card adapter. */
export class NativeHostSupervisor {
  private adapter: CardAdapter | null = null;
  private binding: NativeHostBinding | null = null;
  private state: SupervisorState;

  constructor(private readonly options: SupervisorOptions) {
    this.state = this.implemented ? 'absent' : 'stub';
  }

  get implemented(): boolean {
    return this.options.spawn !== undefined;
  }

  /** Only once the desktop is ready: it starts a child process. */
  start(): CardAdapter | null {
    const { spawn, eventSink } = this.options;
    if (spawn === undefined || this.adapter !== null) return this.adapter;
    this.state = 'starting';
    const links = createNativeHostBindingFactory(spawn);
    this.adapter = createCardAdapter({
      bindingFactory: {
        ...links,
        create: () => {
          this.binding = links.create();
          return this.binding;
        },
      },
      // Where drives are folders, each opening and closing handles every file in them.
      mountTimeoutMs: hasLetterTable() ? Number.POSITIVE_INFINITY : undefined,
      presencePollMs: 0,
      eventSink,
    });
    this.state = 'ready';
    return this.adapter;
  }

  getAdapter(): CardAdapter | null {
    return this.adapter;
  }

  getSession(): CardSession | null {
    return this.adapter?.session ?? null;
  }

  status() {
    return {
      implemented: this.implemented,
      mode: this.implemented ? (this.options.mode ?? 'child-process') : 'stub',
      state: this.state,
      instanceId: this.binding?.bindingInstanceId ?? null,
      generationId: this.binding?.generationId ?? 0,
    };
  }

  /** Ends the card host; a later `start` makes a new one. */
  async dispose(): Promise<void> {
    const { adapter } = this;
    if (adapter === null) return;
    this.adapter = null;
    this.binding = null;
    this.state = 'absent';
    await adapter.destroy();
  }
}
