import { afterAll, beforeAll, beforeEach } from 'vitest';
// @ts-expect-error Plain scripts, without types.
import { build } from '../../scripts/build.mjs';
import { type Server, startServer } from '../client/server';
import { introduce, type Person, startPerson } from './people';

export interface Pair {
  server: Server;
  li: Person;
  wu: Person;
  /** Empty for strangers. */
  conversationId: string;
}

/** For a test file: two cards and a service, and before each test two new accounts for them. */
export function withPair(take: (pair: Pair) => void, { areContacts = true } = {}): void {
  let server: Server;
  let people: Person[] = [];
  beforeAll(async () => {
    await build();
    server = await startServer();
    people = await Promise.all([startPerson(server), startPerson(server)]);
  });
  beforeEach(async () => {
    const [li, wu] = people as [Person, Person];
    await Promise.all(people.map((person) => person.renew()));
    const conversationId = areContacts ? introduce(server, li, wu) : '';
    await Promise.all(people.map((person) => person.sync()));
    take({ server, li, wu, conversationId });
  });
  afterAll(async () => {
    await Promise.all(people.map((person) => person.stop()));
    await server?.stop();
  });
}
