/** Runs the library's script in a process that does nothing else with files. Card and service are its parent's. */
import { access, open } from 'node:fs/promises';
import type { KeyClient } from '../../src/main/gm/key-client';
import { GmKeyService } from '../../src/main/gm/key-service';
import type { LastingSlots } from '../../src/main/gm/lasting-slots';
import { Script, stateOf } from './library-script';

export interface ProgramCall {
  id: number;
  to: 'card' | 'client' | 'test';
  name: string;
  args: unknown[];
}

/** After each try of a step. `state` is null while no vault is open. */
export interface StepReport {
  index: number;
  ok: boolean;
  state: string[] | null;
}

const waiting = new Map<number, (answer: { result?: unknown; failure?: string }) => void>();
let calls = 0;
process.on('message', (answer: { id: number }) => waiting.get(answer.id)?.(answer as never));

function remote<Port extends object>(to: ProgramCall['to'], own: Partial<Port> = {}): Port {
  const call =
    (name: string) =>
    (...args: unknown[]) =>
      new Promise((resolve, reject) => {
        waiting.set(++calls, ({ result, failure }) =>
          failure ? reject(new Error(failure)) : resolve(result),
        );
        process.send?.({ id: calls, to, name, args } satisfies ProgramCall);
      });
  return new Proxy(own, { get: (_own, name: string) => own[name as keyof Port] ?? call(name) }) as Port;
}

// Calls are counted by thread. The one that does the file work gets ahead of what the main one needed to start.
for (let count = 0; count < 100; count++) {
  const file = await open(import.meta.filename);
  await file.stat();
  await file.read(Buffer.alloc(1), 0, 1, 0);
  await file.close();
}
await access('/the-script-begins').catch(() => undefined);

const card = remote<LastingSlots>('card', { holds: () => true, batch: (work) => work() });
const keys = new GmKeyService({ card, client: remote<KeyClient>('client') });
const test = remote<{ report(report: StepReport): Promise<void> }>('test');
const script = new Script(JSON.parse(process.argv[2]!), { card, keys });

async function attempt(index: number): Promise<boolean> {
  const ok = await script.attempt(index);
  await test.report({ index, ok, state: script.library && stateOf(script.library) });
  return ok;
}

for (const index of script.steps.keys()) if (!(await attempt(index)) && !(await attempt(index))) break;
process.exit(0);
