import { InMemorySessionStore, type TransportAnswer, type TransportRequest } from '@corvel/account-host';
import { expect, it } from 'vitest';
import { AccountClient } from './account-client';

const device = (issuedAt = Date.now()) => ({ accountDeviceId: 'd', sessionId: 's', issuedAt });

const signedIn = () => ({
  userId: 'u',
  phoneNumberMasked: '138****0001',
  token: 't1',
  accountDeviceSession: device(),
});

/** A client whose server gives these answers by path, else an empty success. */
function clientWith(answers: Record<string, unknown>) {
  const sent: TransportRequest[] = [];
  const states: string[] = [];
  const store = new InMemorySessionStore();
  const client = new AccountClient({
    transport: async (request): Promise<TransportAnswer> => {
      sent.push(request);
      return { status: 200, body: answers[request.path] };
    },
    installationId: 'i',
    deviceLabel: 'computer',
    store,
    onAuthStateChange: (state) => states.push(state),
  });
  return { client, sent, states, store };
}

it.each([
  [{ registrationTicket: 'r' }, { registrationTicket: 'r' }],
  [{ smsCode: '123456', nickname: '  ' }, { smsCode: '123456' }],
  [
    { smsCode: '123456', nickname: ' 小明 ' },
    { smsCode: '123456', nickname: '小明' },
  ],
])('registers with %j', async (input, body) => {
  const { client, sent } = clientWith({
    '/account/register': signedIn(),
  });
  const account = { phone: '13800000001', password: 'abcd1234' };
  await client.requestRegister({ ...account, ...input });
  expect(sent[0]?.body).toEqual({ ...account, ...body, installationId: 'i', deviceLabel: 'computer' });
});

it('goes on with a renewed token, and with the profile as the server has it', async () => {
  const { client, sent, states, store } = clientWith({
    '/account/login': signedIn(),
    '/account/refresh-token': { token: 't2', accountDeviceSession: device() },
    '/account/me': { nickname: '小明' },
  });
  await client.requestLogin({ phone: '13800000001', password: 'abcd1234' });
  await client.refresh();
  expect(states).toEqual(['LoggingIn', 'Authenticated', 'Renewing', 'Authenticated']);
  const profile = { nickname: '小明', avatarUrl: null };
  expect(await client.requestUpdateProfile({ nickname: '小明' })).toEqual({ ok: true, ...profile });
  expect(sent.at(-1)).toMatchObject({ method: 'PATCH', headers: { authorization: 'Bearer t2' } });
  expect(store.load()).toMatchObject({ authToken: 't2', ...profile });
  client.notifySessionRevoked();
  expect([client.getAuthState(), store.load()]).toEqual(['Unauthenticated', null]);
});

it.each([
  { token: 't1\r\nx-account-device-id: other' },
  { accountDeviceSession: { ...device(), accountDeviceId: 'd\n' } },
  { phoneNumberMasked: { text: '138****0001' } },
  { userId: ['u'] },
])('signs nobody in by an answer with %j', async (spoilt) => {
  const { client, store } = clientWith({ '/account/login': { ...signedIn(), ...spoilt } });
  await expect(client.requestLogin({ phone: '13800000001', password: 'abcd1234' })).rejects.toThrow();
  expect([client.getAuthState(), store.load()]).toEqual(['Unauthenticated', null]);
});
