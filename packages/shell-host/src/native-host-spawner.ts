import { randomUUID } from 'node:crypto';
import type { ChildHandle, ChildOptions } from '@corvel/desktop';
import type { NativeHostReply, NativeHostTransport, SpawnNativeHost } from '@corvel/native-card';

export interface NativeHostSpawnerOptions {
  startChild: (options: ChildOptions) => ChildHandle;
  /** The card host's script. */
  entryPath: string;
  /** The card driver library; without it the card host looks in its own default place. */
  dllPath?: string;
  serviceName?: string;
}

/** Starts the card host as a child process that shares this process's environment and console. */
export function createNativeHostSpawner({
  startChild,
  entryPath,
  dllPath,
  serviceName = 'cvl-native-host',
}: NativeHostSpawnerOptions): SpawnNativeHost {
  return () => {
    const env = { ...process.env, ...(dllPath ? { CVL_QORUSER_DLL: dllPath } : {}) } as Record<
      string,
      string
    >;
    return createUtilityProcessTransport(startChild({ script: entryPath, serviceName, env }));
  };
}

export function createUtilityProcessTransport(
  child: ChildHandle,
  isolateId: string = randomUUID(),
): NativeHostTransport {
  let onEnded: () => void;
  const ended = new Promise<void>((resolve) => {
    onEnded = resolve;
  });
  let running = true;
  child.onExit(() => {
    running = false;
    onEnded();
  });
  return {
    isolateId,
    postRequest(call) {
      if (running) child.post(call);
    },
    onMessage(listener) {
      child.onMessage((message) => listener(message as NativeHostReply));
    },
    onExit(listener) {
      child.onExit((code) => listener({ code, reason: code === 0 ? 'exit' : 'crash' }));
    },
    async kill() {
      if (running) child.kill();
      await ended;
    },
  };
}
