/*
 * Turns call messages into calls of the driver library and answers with a result or an error. A
 * message passes a check of its shape, waits for the library, is looked up among the declared
 * functions and has its named arguments put in order. Messages don't wait for each other, so
 * replies can come in another order than the calls; `id` and `generation` go back unchanged to
 * tell them apart.
 */
import type { NativeHostCall, NativeHostReply, QcrdResult } from '@corvel/native-card/protocol';
import { type DeclaredFunction, type DriverLibrary, PARAMETERS } from './driver-library';

function isCall(message: unknown): message is NativeHostCall {
  const call = message as Partial<NativeHostCall> | null;
  return call?.kind === 'call' && typeof call.id === 'string' && typeof call.cmd?.fn === 'string';
}

type AnyFunction = (...args: unknown[]) => QcrdResult | Promise<QcrdResult>;

function declared(library: DriverLibrary, fn: string): { run: AnyFunction; names: readonly string[] } | null {
  // Own names only: a call of `toString` must not find what the table inherits.
  if (!Object.hasOwn(PARAMETERS, fn)) return null;
  const run = library[fn as DeclaredFunction] as AnyFunction | undefined;
  return run ? { run, names: PARAMETERS[fn as DeclaredFunction] } : null;
}

/**
 * Answers the main process's calls out of the driver library: one reply for each call, as soon as it is there,
 * whatever else is under way. Gives the receiver of messages.
 */
export function serveCalls(
  library: Promise<DriverLibrary>,
  reply: (message: NativeHostReply) => void,
): (message: unknown) => Promise<void> {
  return async (message) => {
    if (!isCall(message)) return;
    const { id, generation } = message;
    const { fn, ...args } = message.cmd as { fn: string } & Record<string, unknown>;
    const refuse = (text: string, isNativeCrash: boolean) =>
      reply({
        kind: 'callError',
        id,
        generation,
        error: { message: text, name: 'CardDriverError', isNativeCrash, fn },
      });

    let loaded: DriverLibrary;
    try {
      // One promise serves every call: if loading failed, each later call is refused here too.
      loaded = await library;
    } catch (error) {
      return refuse(`the card driver could not be loaded: ${(error as Error).message}`, false);
    }
    const target = declared(loaded, fn);
    if (!target) return refuse(`${fn} is not declared in the card driver`, false);
    try {
      // A declared name that the message lacks becomes undefined, and one that isn't declared is
      // dropped. For QCRDMountVolume `{ bSoft, param }` becomes `(param, bSoft)`.
      const result = await target.run(...target.names.map((name) => args[name]));
      reply({ kind: 'callOk', id, generation, result });
    } catch (error) {
      refuse(`${fn} failed in the card driver: ${(error as Error).message}`, true);
    }
  };
}
