import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type CardAdapter, createCardAdapter } from '@corvel/card-adapter';
import type { ChildHandle } from '@corvel/desktop';
import { startChild } from '@corvel/desktop/chromium/child';
import {
  createNativeHostBindingFactory,
  NativeHostBindingProxy,
  type SpawnNativeHost,
} from '@corvel/native-card';
import type { RendererCardEvent } from '@corvel/shell-contract/card-presence';
import { createNativeHostSpawner } from '@corvel/shell-host/native-host-spawner';
import { toWindows } from '@corvel/windows-files';
import { openDesk } from '../../simulators/card/desk';
import { type CardLevers, cardLevers } from '../../simulators/card/levers';
import { DevSignalSource } from '../../src/main/card/dev-signal-source';
import type { PresenceKnobs, RealCardSource } from '../../src/main/card/real-card-source';
import { assembleCard, type ClientCard } from '../../src/main/card/wiring';
import type { LastingSlots } from '../../src/main/gm/lasting-slots';

const PROGRAM = join(import.meta.dirname, '..', '..', 'dist', 'main', 'native-host.js');

/** The card host program, with a card and a computer of its own. */
export interface CardHostProgram {
  spawn: SpawnNativeHost;
  /** The processes started so far. */
  hosts: readonly ChildHandle[];
  card: CardLevers;
  /** Native path; another program over it has the same card. */
  folder: string;
  /** Ends them, and forgets the card. */
  remove(): void;
}

export function cardHostProgram(folder = mkdtempSync(join(tmpdir(), 'corvel-card-'))): CardHostProgram {
  const card = cardLevers(folder);
  const hosts: ChildHandle[] = [];
  const spawn = createNativeHostSpawner({
    entryPath: toWindows(PROGRAM),
    startChild: (options) => {
      const host = startChild({ ...options, env: { ...options.env, CVL_CARD_FOLDER: folder } });
      hosts.push(host);
      return host;
    },
  });
  return { spawn, hosts, card, folder, remove: () => rmSync(folder, { recursive: true, force: true }) };
}

export interface CardUnderTest extends Omit<CardHostProgram, 'spawn' | 'folder' | 'remove'> {
  adapter: CardAdapter;
  link: NativeHostBindingProxy;
  stop(): Promise<void>;
}

/**
 * The card adapter alone, without anybody watching the card. `silenceMs` is the time limit of a call that the card
 * was ordered to be silent to; all others have the client's own, which a busy machine keeps.
 */
export async function startAdapter({ silenceMs = 10_000 } = {}): Promise<CardUnderTest> {
  const { spawn, hosts, card, folder, remove } = cardHostProgram();
  const desk = openDesk(folder);
  const isSilentTo = (fn: string) =>
    desk.read().faults.some((fault) => fault.fn === fn && fault.call === 1 && /^silent/.test(`${fault.how}`));
  const link = new NativeHostBindingProxy(spawn);
  const call = link.call.bind(link);
  link.call = (cmd, options) =>
    call(cmd, isSilentTo(cmd.fn) ? { ...options, timeoutMs: silenceMs } : options);
  const adapter = createCardAdapter({
    bindingFactory: { ...createNativeHostBindingFactory(spawn), create: () => link },
    presencePollMs: 0,
  });
  const stop = async () => {
    await adapter.destroy();
    remove();
  };
  return { adapter, link, hosts, card, stop };
}

export interface WatchedCard extends Omit<CardHostProgram, 'spawn' | 'folder' | 'remove'> {
  source: RealCardSource;
  gm: LastingSlots;
  /** All of it, as the hosts get it. */
  clientCard: ClientCard;
  /** What the pages were told. */
  events: RendererCardEvent[];
  /** Ends the client's side as a crash would: the card keeps what it holds. */
  stop(): Promise<void>;
}

/** The card as the client uses it: watched, and with its cryptographic port. */
export function startWatchedCard(program: CardHostProgram, knobs: Partial<PresenceKnobs> = {}): WatchedCard {
  const { spawn, hosts, card } = program;
  const events: RendererCardEvent[] = [];
  const clientCard = assembleCard({
    spawn,
    toPages: (_topic, event) => events.push(event),
    devSignals: new DevSignalSource({ publish: () => ({ seq: 0 }) }, () => undefined, 'bus'),
    knobs: {
      tiers: {},
      steadyStateSkipQuery: false,
      fastPresenceHeartbeat: true,
      eventDrivenPresence: false,
      ...knobs,
    },
  });
  const { supervisor, gate, source } = clientCard.real!;
  source.start();
  const stop = async () => {
    // After a presence read that is under way.
    await gate.run(async () => source.stop());
    await supervisor.dispose();
  };
  return { source, gm: clientCard.gm, clientCard, events, hosts, card, stop };
}
