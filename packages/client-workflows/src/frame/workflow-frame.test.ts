import { expect, it, vi } from 'vitest';
import { F41Error } from '../f41-binding';
import { answer, refusal, SESSION, scriptedServer } from './scripted-server';
import { WorkflowError } from './workflow-error';
import { pathWith, sessionOfThisAccount, WorkflowFrame } from './workflow-frame';

const KIND = { prefix: 'F41', ErrorClass: F41Error } as const;
const REQUEST = { method: 'GET', path: '/cards' };

it.each([
  ['a refusal', refusal(409, 'F41_TAKEN'), 'F41_TAKEN', false],
  ['a refusal without a code', refusal(500), 'DEFAULT', false],
  ['a code that would forge a log line', refusal(409, 'A\n[client] B'), 'DEFAULT', false],
  ['a wrong password', refusal(401, 'F40_BAD_CREDENTIALS'), 'F40_BAD_CREDENTIALS', false],
  ['a session that is over', refusal(401, 'F40_SESSION_EXPIRED'), 'F40_SESSION_EXPIRED', true],
  ['a 401 that says nothing', refusal(401), 'F41_FORCED_LOGOUT', true],
  ['a revoked binding', refusal(409, 'F50_PC_BINDING_REVOKED'), 'F50_PC_BINDING_REVOKED', false],
  ['a web page in place of the service', { status: 200 }, 'DEFAULT', false],
  ['another kind of success', answer({}, 201), 'DEFAULT', false],
])('fails for %s', async (_case, scripted, code, signsOut) => {
  const onForcedLogout = vi.fn();
  const frame = new WorkflowFrame(KIND, { ...scriptedServer({ '*': scripted }).options, onForcedLogout });
  const error = await frame.ask('card-user-binding-owner', REQUEST, 'DEFAULT').catch((thrown) => thrown);
  expect(error).toBeInstanceOf(WorkflowError);
  expect(error).toMatchObject({ name: 'F41Error', code, status: scripted.status });
  expect(onForcedLogout.mock.calls).toEqual(signsOut ? [[expect.any(String), 'token']] : []);
});

it('works for the account that began, and sends nothing once that has gone', async () => {
  const { options, sent } = scriptedServer({ '*': answer() });
  let current = SESSION;
  const frame = new WorkflowFrame(KIND, { ...options, session: sessionOfThisAccount(() => current) });
  const call = () => frame.call('card-scoped', { ...REQUEST, headers: { authorization: 'its own' } });
  await call();
  for (current of [{ ...SESSION, userId: 'somebody else' }, SESSION]) {
    await expect(call()).rejects.toMatchObject({ code: 'F41_NOT_AUTHENTICATED', status: 401 });
  }
  expect(sent).toEqual([
    { ...REQUEST, headers: { authorization: 'Bearer token', 'x-account-device-id': 'device' } },
  ]);
});

it('lets no id of the server choose the endpoint', () => {
  expect(pathWith`/keydir/${'../account/logout?'}/rotate`).toBe('/keydir/..%2Faccount%2Flogout%3F/rotate');
});
