import type { CardInfo } from '@corvel/card-adapter';
import { projectCardStatus } from '@corvel/shell-contract/card-status';
import { beforeEach, expect, it, vi } from 'vitest';
import { type CardDetectPort, type CardEvent, CardPresenceService } from './card-presence-service';

const READY = 20;
const ACTIVE = 22;
const FAULT = 21;
const LOCKED = 28;

/** The cards on the desk, and how well the driver can talk to them. */
class DeskStandIn implements CardDetectPort {
  cards: { serial: string; byte: number }[] = [];
  /** Every exchange but the count of a failed exchange's check fails. */
  mute = false;
  queryFailure: Error | null = null;
  calls: string[] = [];

  async getCardCount() {
    this.calls.push('count');
    return this.cards.length;
  }
  async checkCardPresent() {
    this.calls.push('present');
    if (this.mute) throw new Error('no answer');
    return this.cards.length > 0;
  }
  async queryCardInfo(): Promise<CardInfo> {
    this.calls.push('query');
    const card = this.cards[0];
    if (this.queryFailure) throw this.queryFailure;
    if (this.mute || !card) throw Object.assign(new Error('communication'), { code: 'COMM_FAIL' });
    return { sn: card.serial, status: projectCardStatus(card.byte), rawCardStatusByte: card.byte };
  }
}

let desk: DeskStandIn;
let service: CardPresenceService;
let events: string[];
let now: number;

const write = (event: CardEvent) => {
  if (event.type === 'removed') return `removed ${event.serial} after ${event.durationMs}`;
  if (event.type === 'multi-card-detected') return `${event.cnt} cards`;
  if (event.type === 'fault') return `fault ${event.error}`;
  const change = event.type === 'state-changed' ? `${event.prev} → ` : `inserted ${event.card.serial} `;
  return change + event.card.state;
};

beforeEach(() => {
  now = 0;
  events = [];
  desk = new DeskStandIn();
  service = new CardPresenceService({
    port: desk,
    emit: (event) => events.push(write(event)),
    now: () => now,
    fastPresenceHeartbeat: true,
    onInsertProbe: () => events.push('detecting'),
    onInsertProbeAbort: () => events.push('taken back'),
  });
});

/** One read, some time after the last; gives what it told. */
async function read(afterMs = 1000): Promise<string[]> {
  now += afterMs;
  events = [];
  await service.poll();
  return events;
}
const cards = (...serials: string[]) => {
  desk.cards = serials.map((serial) => ({ serial, byte: READY }));
};

it('tells when a card comes and goes, with one quick call while it stays', async () => {
  cards('A');
  expect(await read()).toEqual(['detecting', 'inserted A present-ready']);
  desk.calls = [];
  expect(await read()).toEqual([]);
  expect(desk.calls).toEqual(['present']);
  cards();
  expect(await read()).toEqual(['removed A after 2000']);
});

it('sees a new state and a swap at the next forced read', async () => {
  cards('A');
  await read();
  desk.cards[0]!.byte = ACTIVE;
  expect(await read()).toEqual([]);
  service.requestQuery();
  expect(await read()).toEqual(['present-ready → present-active']);
  cards('B');
  service.requestQuery();
  expect(await read()).toEqual(['removed A after 3000', 'inserted B present-ready']);
});

it('sees by itself that a locked card was changed for another', async () => {
  cards('A');
  desk.cards[0]!.byte = LOCKED;
  expect(await read()).toEqual(['detecting', 'inserted A present-locked']);
  cards('B');
  expect(await read()).toEqual(['removed A after 1000', 'inserted B present-ready']);
});

it('asks for the state again when a forced read failed', async () => {
  cards('A');
  await read();
  desk.cards[0]!.byte = ACTIVE;
  desk.queryFailure = Object.assign(new Error('slow'), { code: 'ADAPTER_TIMEOUT' });
  service.requestQuery();
  await expect(service.poll()).rejects.toThrow('slow');
  desk.queryFailure = null;
  expect(await read()).toEqual(['present-ready → present-active']);
});

it('keeps to the later of two reads, whichever ends first', async () => {
  const queries: ((info: CardInfo) => void)[] = [];
  desk.queryCardInfo = () => new Promise((resolve) => queries.push(resolve));
  const info = (serial: string) => ({
    sn: serial,
    status: projectCardStatus(READY),
    rawCardStatusByte: READY,
  });
  cards('A');
  const slow = service.poll();
  await vi.waitFor(() => expect(queries).toHaveLength(1));
  cards();
  await service.poll();
  queries[0]?.(info('A'));
  await slow;
  expect(events).toEqual(['detecting', 'taken back']);
});

it('faults a card only after failures that last, and finds it sound again by itself', async () => {
  cards('A');
  await read();
  desk.mute = true;
  expect(await read(0)).toEqual([]);
  expect(await read(300)).toEqual([]);
  expect(await read(150)).toEqual(['present-ready → present-fault', 'fault comm-fail']);
  expect(await read()).toEqual([]);
  desk.mute = false;
  expect(await read()).toEqual(['present-fault → present-ready']);
});

it('lets the query decide when the quick test fails', async () => {
  cards('A');
  await read();
  desk.checkCardPresent = () => Promise.reject(new Error('no answer'));
  desk.calls = [];
  expect([await read(), await read(), await read()]).toEqual([[], [], []]);
  expect(desk.calls.join()).toBe('count,query,count,query,count,query');
});

it('takes a card that cannot be talked to and is no longer counted for removed', async () => {
  cards('A');
  await read();
  desk.mute = true;
  cards();
  expect(await read()).toEqual(['removed A after 1000']);
});

it('takes its first word back when a new card is gone before it answered', async () => {
  cards('A');
  desk.mute = true;
  expect(await read()).toEqual(['detecting']);
  desk.mute = false;
  desk.queryFailure = new Error('not ready');
  await expect(service.poll()).rejects.toThrow('not ready');
  cards();
  expect(await read()).toEqual(['taken back']);
  expect(await read()).toEqual([]);
});

it('tells of a faulty card right after its insertion, and once', async () => {
  desk.cards = [{ serial: 'A', byte: FAULT }];
  expect(await read()).toEqual(['detecting', 'inserted A present-fault', 'fault hardware-fault']);
  expect(await read()).toEqual([]);
});

it.each<[string, string[], string[], string[]]>([
  ['the second is pulled', ['A'], ['A'], ['present-ready → present-ready']],
  ['the first is pulled', ['A'], ['B'], ['removed A after 3000', 'inserted B present-ready']],
  ['both are pulled', ['A'], [], ['removed A after 3000']],
  ['both came together, and both are pulled', [], [], ['taken back']],
  ['both came together, and one stays', [], ['B'], ['detecting', 'inserted B present-ready']],
])('ends the word of several cards when %s', async (_case, before, after, told) => {
  cards(...before);
  await read();
  cards('A', 'B');
  service.requestQuery();
  expect(await read()).toEqual(['2 cards']);
  expect(await read()).toEqual([]);
  cards(...after);
  expect(await read()).toEqual(told);
  expect(await read()).toEqual([]);
});

it('tells again of several cards when one was away while the other could not be read', async () => {
  cards('A', 'B');
  expect(await read()).toEqual(['2 cards']);
  desk.mute = true;
  cards('A');
  expect(await read()).toEqual(['detecting']);
  cards('A', 'B');
  expect(await read()).toEqual(['2 cards']);
});

it('faults a card that reports no serial, without taking it for another', async () => {
  cards('');
  expect(await read()).toEqual(['detecting', 'inserted  present-fault', 'fault hardware-fault']);
  cards('A');
  expect(await read()).toEqual(['removed  after 1000', 'inserted A present-ready']);
  cards('');
  service.requestQuery();
  expect(await read()).toEqual(['present-ready → present-fault', 'fault hardware-fault']);
  cards('A');
  expect(await read()).toEqual(['present-fault → present-ready']);
});
