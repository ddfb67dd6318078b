import type { CardFlowSession, TransportAnswer, TransportRequest } from '@corvel/account-host';

type Scripted = TransportAnswer | Error;

export const SESSION: CardFlowSession = { authToken: 'token', accountDeviceId: 'device', userId: 'user' };
export const NO_ANSWER = new TypeError('fetch failed');

export const answer = (body: unknown = {}, status = 200): TransportAnswer => ({ status, body });
export const refusal = (status: number, code?: string): TransportAnswer => ({
  status,
  body: code && { code },
});

/** For tests: a signed-in account, and a server that answers by "METHOD path". `script` may be changed later. */
export function scriptedServer(script: Record<string, Scripted>) {
  const sent: TransportRequest[] = [];
  const nameOf = ({ method, path }: TransportRequest) => `${method} ${path}`;
  const transport = async (request: TransportRequest) => {
    sent.push(request);
    const scripted = script[nameOf(request)] ?? script['*'] ?? new Error(`unexpected ${nameOf(request)}`);
    if (scripted instanceof Error) throw scripted;
    return scripted;
  };
  return { options: { transport, session: () => SESSION }, script, sent, names: () => sent.map(nameOf) };
}

/** The texts in what a card was given to sign. */
export function signedFields(data: Uint8Array): string[] {
  const [fields = ''] = Buffer.from(data).toString().split('\0');
  return fields.split('|').map((field) => Buffer.from(field, 'hex').toString());
}
