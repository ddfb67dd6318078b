import { expect, it } from 'vitest';
import { classifyTransportError } from './connect-failures';

const coded = (code: string) => Object.assign(new Error(code), { code });

it.each<[string, unknown, string]>([
  ['a refused connection', coded('ECONNREFUSED'), 'network'],
  // As when the first address is slow to answer and the second one out of reach.
  [
    'addresses tried in vain',
    Object.assign(new AggregateError([coded('ETIMEDOUT'), coded('ENETUNREACH')]), { code: 'ETIMEDOUT' }),
    'network',
  ],
  ['a connection lost on the way', coded('ETIMEDOUT'), 'unknown'],
  ['no cause at all', undefined, 'unknown'],
])('knows what %s means', (_case, cause, reason) => {
  expect(classifyTransportError(new TypeError('fetch failed', { cause }))).toBe(reason);
});
