import {
  createNativeHostBindingFactory,
  type DriverFunction,
  type NativeHostBinding,
  NativeHostCrashError,
  NativeHostTimeoutError,
  type QcrdCommand,
  type QcrdResult,
} from '@corvel/native-card';
import { beforeEach, describe, expect, it } from 'vitest';
import { type CardAdapter, createCardAdapter } from './adapter';
import { asDriveLetter } from './checks';
import { CardAdapterError } from './errors';

type Answer = QcrdResult | Error;

const ok = (value?: unknown): QcrdResult => ({ ok: true, value });
const refused = (qcrdCode: number, rest: object = {}): QcrdResult => ({ ok: false, qcrdCode, ...rest });
const info = (serial: string, nSNLen: unknown = serial.length) =>
  ok({ sSN: new TextEncoder().encode(serial), nSNLen, cardStatus: 20 });

/** A card host with a fixed answer for each function. One card is inserted, which accepts everything. */
class LinkStandIn implements NativeHostBinding {
  readonly bindingInstanceId = 'link';
  readonly generationId = 0;
  readonly calls: QcrdCommand[] = [];
  readonly answers: Partial<Record<DriverFunction, Answer>> = {
    QCRDGetCardCnt: ok({ cnt: 1 }),
    QCRDQueryCardInfo: info('CARD-A'),
    QCRDGetChallengeCode: ok({ clgCode: new Uint8Array(16) }),
  };

  call: NativeHostBinding['call'] = async (cmd) => {
    this.calls.push(cmd as QcrdCommand);
    const answer = this.answers[cmd.fn] ?? ok();
    if (answer instanceof Error) throw answer;
    return answer as never;
  };
  readonly createNativeSecureKeyLease = () => expect.fail('no key leaves the card');
  readonly dispose: NativeHostBinding['dispose'] = () => Promise.reject(new Error('gone already'));

  /** Without those that look which card is there. */
  operations() {
    return this.calls.filter(({ fn }) => fn !== 'QCRDGetCardCnt' && fn !== 'QCRDQueryCardInfo');
  }
}

let link: LinkStandIn;
const links = {
  ...createNativeHostBindingFactory(() => expect.fail('no card host here')),
  create: () => link,
};
let card: CardAdapter;
const PIN = '12345678';
const bytes = (length: number) => new Uint8Array(length);

beforeEach(() => {
  link = new LinkStandIn();
  card = createCardAdapter({ bindingFactory: links, presencePollMs: 0 });
});

const failure = async (operation: Promise<unknown>) => {
  const error = await operation.then(
    () => expect.fail('it succeeded'),
    (error: unknown) => error,
  );
  expect(error).toBeInstanceOf(CardAdapterError);
  const { code, message, details, qcrdRaw } = error as CardAdapterError;
  return { code, message, details, qcrdRaw };
};

describe('what a failed call says', () => {
  const refusal = {
    code: 'CLG_VRF_FAIL',
    message: 'challenge',
    qcrdRaw: 26,
    details: { nativeMessage: 'challenge' },
  };
  const lost = { stateUnknown: true, requiresReconcile: true, operationKind: 'cardMutating' };

  it.each<[string, Answer, object, object]>([
    ['a refusal of the card', refused(26, { nativeMessage: 'challenge' }), refusal, refusal],
    [
      'failing communication',
      refused(17),
      { code: 'COMM_FAIL', message: 'COMM_FAIL', qcrdRaw: 17, details: undefined },
      { code: 'COMM_FAIL', message: 'COMM_FAIL', qcrdRaw: 17, details: lost },
    ],
    [
      'an unknown status',
      refused(99),
      { code: 'ADAPTER_UNKNOWN_QCRD_STATUS', qcrdRaw: 99, details: undefined },
      { code: 'ADAPTER_UNKNOWN_QCRD_STATUS', qcrdRaw: 99, details: lost },
    ],
    [
      'no answer in time',
      new NativeHostTimeoutError('fn', 1),
      { code: 'ADAPTER_TIMEOUT', details: { operationKind: 'read' } },
      { code: 'ADAPTER_TIMEOUT', message: 'QCRDImportKey timed out after 30000ms', details: lost },
    ],
    [
      'a card host that ended',
      new NativeHostCrashError('fn', 'gone'),
      { code: 'ADAPTER_NATIVE_CRASH', details: { operationKind: 'read' } },
      { code: 'ADAPTER_NATIVE_CRASH', message: 'native-host crashed during fn: gone', details: lost },
    ],
  ])('%s', async (_case, answer, ofRead, ofChange) => {
    link.answers.QCRDExportPubkeys = answer;
    link.answers.QCRDImportKey = answer;
    expect(await failure(card.key.exportPubkeys())).toMatchObject(ofRead);
    expect(await failure(card.key.importKey(bytes(128)))).toMatchObject(ofChange);
  });
});

describe('a PIN check', () => {
  it.each<[string, QcrdResult, boolean]>([
    ['accepted', ok(), true],
    ['accepted before', refused(14), true],
    ['accepted, this computer not bound', refused(15), false],
  ])('%s, logs in', async (_case, answer, boundToCurrentPc) => {
    link.answers.QCRDVerifyPinCode = answer;
    expect(await card.session.verifyPin(PIN)).toEqual({ ok: true, boundToCurrentPc });
    expect(await card.session.getActiveSession()).toMatchObject({ sn: 'CARD-A' });
  });

  it('tells the tries left after a wrong PIN, and leaves an earlier login as it was', async () => {
    await card.session.verifyPin(PIN);
    link.answers.QCRDVerifyPinCode = refused(20, { out: { leftRetryCnt: 3 } });
    expect(await failure(card.session.verifyPin(PIN))).toMatchObject({
      code: 'VERIFY_PIN_FAIL',
      details: { leftRetryCount: 3 },
    });
    expect(await card.session.getActiveSession()).not.toBeNull();
  });

  it.each<[string, Answer, boolean]>([
    ['whose answer was lost', new NativeHostTimeoutError('fn', 1), true],
    ['that broke off', refused(17), true],
    ['that was refused', refused(20), false],
  ])('%s is a login only if it was undecided and a session shows', async (_case, answer, isLogin) => {
    link.answers.QCRDVerifyPinCode = answer;
    await failure(card.session.verifyPin(PIN));
    const loginAfter = async (hasActiveDecryptSession: boolean) => {
      link.answers.QCRDQuerySessionState = ok({ hasActiveDecryptSession });
      await card.session.queryDecryptSessionState();
      return (await card.session.getActiveSession()) !== null;
    };
    expect([await loginAfter(false), await loginAfter(true)]).toEqual([false, isLogin]);
  });

  it('never reaches one of two cards', async () => {
    link.answers.QCRDGetCardCnt = ok({ cnt: 2 });
    expect(await failure(card.session.verifyPin(PIN))).toMatchObject({
      code: 'ADAPTER_CARD_CHANGED',
      message: 'no unique present card to verify pin',
    });
    expect(link.operations()).toEqual([]);
  });
});

it('lets nobody use the login of a card that was swapped, pulled or logged out', async () => {
  const change = () => card.pin.changePin(PIN, PIN);
  expect(await failure(change())).toMatchObject({ code: 'CARD_NOT_LOGIN' });

  await card.session.verifyPin(PIN);
  expect(await change()).toEqual({ ok: true });
  link.answers.QCRDQueryCardInfo = info('CARD-B');
  expect(await failure(change())).toMatchObject({ code: 'CARD_NOT_LOGIN' });

  await card.session.verifyPin(PIN);
  link.answers.QCRDGetCardCnt = ok({ cnt: 0 });
  expect(await failure(change())).toMatchObject({ code: 'ADAPTER_CARD_CHANGED' });
  link.answers.QCRDGetCardCnt = ok({ cnt: 1 });
  expect(await failure(change())).toMatchObject({ code: 'CARD_NOT_LOGIN' });

  await card.session.verifyPin(PIN);
  link.answers.QCRDCardLoginOut = refused(17);
  await failure(card.session.logout());
  expect(await change()).toEqual({ ok: true });
  link.answers.QCRDCardLoginOut = ok();
  await card.session.logout();
  expect(await failure(change())).toMatchObject({ code: 'CARD_NOT_LOGIN' });
});

describe('a challenge', () => {
  it('serves one of two resets at once, and no later one', async () => {
    const challenge = await card.unlock.beginChallenge('resetPin');
    const reset = () => card.unlock.resetPin(challenge, bytes(16), PIN, bytes(64));
    const outcomes = await Promise.allSettled([reset(), reset()]);
    expect(outcomes.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected']);
    expect(await failure(reset())).toMatchObject({
      code: 'INVALID_PARAM',
      message: 'challenge handle already consumed',
    });
    const resets = link.operations().filter(({ fn }) => fn === 'QCRDResetPin');
    expect(resets).toHaveLength(1);
    expect(resets[0]).toMatchObject({
      pin17: new Uint8Array([49, 50, 51, 52, 53, 54, 55, 56, ...bytes(9)]),
    });
  });

  it('is refused for another purpose, for another card, and as a copy', async () => {
    const challenge = await card.unlock.beginChallenge('resetPin');
    const factoryReset = card.unlock.factoryResetCard(challenge, bytes(16), bytes(64));
    expect((await failure(factoryReset)).message).toBe(
      'challenge handle kind mismatch (expected factoryReset)',
    );
    const copied = card.unlock.resetPin({ ...challenge }, bytes(16), PIN, bytes(64));
    expect((await failure(copied)).message).toBe('challenge handle not issued by this adapter');
    link.answers.QCRDQueryCardInfo = info('CARD-B');
    const other = card.unlock.resetPin(challenge, bytes(16), PIN, bytes(64));
    expect(await failure(other)).toMatchObject({ code: 'ADAPTER_CARD_CHANGED' });
  });
});

const volume = { fileName: 'C:\\space', deviceIndex: 1, driveLetter: 'S' };

it.each<[string, (card: CardAdapter) => Promise<unknown>]>([
  ['pin byte length must be in [8,16] (got 17)', ({ session }) => session.verifyPin('1'.repeat(17))],
  [
    'ra must be 16 bytes (got 15 bytes)',
    ({ unlock }) => unlock.unlockCard({} as never, bytes(15), bytes(64)),
  ],
  ['wrap must be 128 bytes (got string)', ({ gm }) => gm.importSessionKey('wrap' as never)],
  ['sm2SignIn data must be a non-empty Uint8Array', ({ key }) => key.sm2SignIn(bytes(0))],
  ['session key slot must be 1..128', ({ gm }) => gm.destroySessionKey({ slot: 129 })],
  [
    'firstUnit must be a non-negative safe integer',
    ({ gm }) => gm.xtsUnits({ slot: 1 }, -1, bytes(4096), true),
  ],
  [
    'data length must be n * 4096 and at most 4 MiB',
    ({ gm }) => gm.xtsUnits({ slot: 1 }, 0, bytes(100), true),
  ],
  [
    'data length must be n * 4096 and at most 4 MiB',
    ({ gm }) => gm.xtsUnits({ slot: 1 }, 0, bytes(4096 * 1025), true),
  ],
  ['fileName must not contain NUL', (card) => card.volume.expandFile('a\0b', 512n)],
  ['newSize must be a positive multiple of 512', (card) => card.volume.expandFile('a', 1000n)],
  ['allocSize must be a positive bigint (got 0)', (card) => card.volume.format({ ...volume, allocSize: 0n })],
  [
    'deviceIndex must be a non-negative integer (got 1.5)',
    (card) => card.volume.mountCardVolume({ ...volume, deviceIndex: 1.5 }),
  ],
  ['plain and cipher paths must differ', ({ envelope }) => envelope.decryptFile('a', 'a')],
])('refuses without a call to the card: %s', async (message, operation) => {
  expect(await failure(operation(card))).toMatchObject({ code: 'INVALID_PARAM', message });
  expect(link.calls).toEqual([]);
});

it('takes largest and smallest allowed arguments', async () => {
  link.answers.QCRDGmXtsUnits = ok({ data: bytes(1) });
  link.answers.QCRDGmSm3Update = ok({ ctx: bytes(104) });
  await card.session.verifyPin('é'.repeat(8));
  await card.gm.xtsUnits({ slot: 128 }, 0, bytes(4096 * 1024), true);
  await card.gm.sm3Update(bytes(104), bytes(0));
  await card.volume.expandFile('C:\\space', 1024n);
  expect(link.operations()).toHaveLength(4);
});

it.each([
  ['another card', 'CARD-B', 'ADAPTER_CARD_CHANGED'],
  ['a card without a serial', ' ', 'COMM_FAIL'],
])('gives no PIN to %s', async (_case, serial, code) => {
  link.answers.QCRDQueryCardInfo = info(serial);
  expect(await failure(card.session.verifyPin(PIN, 'CARD-A'))).toMatchObject({ code });
  expect(link.operations()).toEqual([]);
});

it('ends a drive by force without a login, but not politely', async () => {
  expect(await failure(card.volume.dismount('S'))).toMatchObject({ code: 'CARD_NOT_LOGIN' });
  await card.volume.forceDismount('S');
  expect(link.operations()).toEqual([{ fn: 'QCRDDismountVolume', driveLetter: 'S', bForce: true }]);
});

it.each([
  ['its length', 'AB', 99, 'AB'],
  ['a zero byte', 'AB\0CD', 5, 'AB'],
  ['the length beside it', 'ABCD', 3, 'ABC'],
  ['nothing, without a length', 'ABCD', 'four', ''],
])('reads a serial up to %s', async (_case, text, length, serial) => {
  link.answers.QCRDQueryCardInfo = info(text, length);
  expect((await card.session.queryCardInfo()).sn).toBe(serial);
});

it('cuts the list of bound computers by their number', async () => {
  await card.session.verifyPin(PIN);
  const bound = { curMacIndexOneBased: 2, leftBindedCnt: 3, bindedMac: bytes(12).fill(7, 6) };
  link.answers.QCRDQueryBindedMac = ok({ ...bound, hasBindedCnt: 2 });
  expect((await card.mac.queryBindedMac()).macs).toEqual([bytes(6), bytes(6).fill(7)]);
  link.answers.QCRDQueryBindedMac = ok({ ...bound, hasBindedCnt: -1 });
  expect((await card.mac.queryBindedMac()).macs).toEqual([]);
});

it('stops a sensitive operation that is not allowed before it reaches the card', async () => {
  const asked: string[] = [];
  const guarded = createCardAdapter({
    bindingFactory: links,
    presencePollMs: 0,
    beforeSensitiveOperation: async (operation) => {
      asked.push(operation);
      throw new Error('not now');
    },
  });
  await expect(guarded.key.sm2SignIn(bytes(1))).rejects.toThrow('not now');
  expect(asked).toEqual(['sm2SignIn']);
  expect(link.calls).toEqual([]);
});

it('waits for a drive as long as it is told to, and for nothing else', async () => {
  const limits: Record<string, number> = {};
  const { call } = link;
  link.call = (cmd, options) => {
    limits[cmd.fn] = options.timeoutMs;
    return call(cmd, options);
  };
  card = createCardAdapter({
    bindingFactory: links,
    presencePollMs: 0,
    mountTimeoutMs: Number.POSITIVE_INFINITY,
  });
  await card.session.verifyPin(PIN);
  const drive = { fileName: 'D:\\a.vhdx', deviceIndex: 1, driveLetter: asDriveLetter('M') };
  await card.volume.mountCardVolume(drive);
  await card.volume.forceDismount(drive.driveLetter);
  expect(limits).toEqual({
    QCRDGetCardCnt: 30_000,
    QCRDQueryCardInfo: 30_000,
    QCRDVerifyPinCode: 30_000,
    QCRDMountVolume: Number.POSITIVE_INFINITY,
    QCRDDismountVolume: Number.POSITIVE_INFINITY,
  });
});

it('answers in time though the link lost the reply', async () => {
  link.call = () => new Promise(() => undefined);
  card = createCardAdapter({
    bindingFactory: links,
    presencePollMs: 0,
    defaultTimeoutMs: 20,
  });
  expect(await failure(card.key.importKey(bytes(128)))).toMatchObject({
    code: 'ADAPTER_TIMEOUT',
    message: 'QCRDImportKey timed out after 20ms',
    details: { stateUnknown: true },
  });
});

it('refuses everything once destroyed, also what was under way', async () => {
  const late = failure(card.session.getCardCount());
  await card.destroy();
  expect(await late).toMatchObject({
    code: 'ADAPTER_DESTROYED',
    message: 'late completion of QCRDGetCardCnt fenced by generation',
  });
  await card.destroy();
  expect(await failure(card.session.getCardCount())).toMatchObject({ code: 'ADAPTER_DESTROYED' });
});

it('takes one upper-case letter for a drive', () => {
  expect(asDriveLetter('S')).toBe('S');
  for (const other of ['s', 'S:', 'ST', 7]) {
    expect(() => asDriveLetter(other)).toThrow(`invalid drive letter: ${JSON.stringify(other)}`);
  }
});
