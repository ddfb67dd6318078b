/*
 * Puts the public keys of the present card into the server's key directory, either as a new epoch
 * of its own entry or in the entry of a lost card. Both ways first ask for the card, its PIN and
 * its keys, then prepare the server, and change the directory with the last request. They differ
 * in what backs that request: a rotation is signed through `cardSig`, while a replacement carries
 * a token from the authorization just before it.
 */
import { randomUUID } from 'node:crypto';
import { API_VERSION_PREFIX, type CardRequestSigner, XCARDSIG_HEADERS } from '@corvel/contract';
import type { AuthedRequest } from '../frame/call-authed';
import { base64url, bodyBytesOf, type CardPublicKeys, sha256B64url } from '../frame/encodings';
import { pathWith } from '../frame/workflow-frame';
import { type BindingSteps, F41_DEFAULT_CODE, F41_REPOP_PURPOSE, F41Error } from './binding-steps';

export interface LostCardReplacement {
  /** Of the new card. */
  pin: string;
  lostCardId: string;
  newCardId: string;
  /** Of the lost card. */
  expectedCurrentKeyEpoch: number;
  f50ReauthProof: string;
  f43SmsFactorProof: string;
  /** The same one again when the answer got lost. */
  idempotencyKey?: string;
  replacementReason?: string;
}

export const fingerprintOf = (publicKey: Uint8Array): string => sha256B64url(publicKey);

/**
 * The authorization of a replacement names only the two fingerprints; the full entry follows in
 * the request that uses the token.
 */
function keyEntryOf({ sign, enc }: CardPublicKeys) {
  return {
    signPublicKeyRaw64Base64url: base64url(sign),
    encPublicKeyRaw64Base64url: base64url(enc),
    signFingerprint: fingerprintOf(sign),
    encFingerprint: fingerprintOf(enc),
  };
}

async function callCardScoped({ frame }: BindingSteps, cardSig: CardRequestSigner, request: AuthedRequest) {
  const session = frame.requireSession();
  const { method, path, body } = request;
  // The signature covers the path with the version prefix, while `frame.call` gets it without. The
  // body is signed as the bytes from `bodyBytesOf`, so it must not change between here and the
  // call.
  const header = await cardSig.sign({
    method,
    path: API_VERSION_PREFIX + path,
    bodyBytes: bodyBytesOf(body),
  });
  const headers = { ...request.headers, [XCARDSIG_HEADERS.cardSig]: header };
  return frame.call('card-user-binding-owner', { ...request, headers }, session);
}

export async function rotateCardKeys(
  steps: BindingSteps,
  cardSig: CardRequestSigner | undefined,
  pin: string,
) {
  // Checked first, so that without a signer no PIN is tried and no request is sent.
  if (!cardSig) {
    throw new F41Error('F41_CARD_SIG_UNAVAILABLE', 0, 'rotate 需注入 cardSig 端口（old-key X-Card-Sig）');
  }
  const presence = await steps.requirePresence();
  await steps.verifyPin(pin);
  const { cardId } = await steps.resolveCurrentBinding(presence.cardSn);
  const keys = await steps.exportPubkeys(presence.identity);
  // The routine that a first binding uses too, under another purpose. For the body below only the
  // challenge and the time change their names.
  const { bindChallenge, bindTs, ...proof } = await steps.provePossession(
    F41_REPOP_PURPOSE,
    presence,
    keys,
    (request) => steps.askAsOwner(request),
  );
  // Proves possession of the same `keys` that the rotation then registers, so it has to come
  // first.
  await steps.askAsOwner({
    method: 'POST',
    path: '/card-bindings/re-pop-challenge',
    body: { ...proof, rePopChallenge: bindChallenge, rePopTs: bindTs },
  });
  const answer = await callCardScoped(steps, cardSig, {
    method: 'POST',
    path: pathWith`/keydir/${cardId}/rotate`,
    // The server knows the current epoch from the key that signed.
    body: { ...keyEntryOf(keys), expectedCurrentKeyEpoch: null },
  });
  // Only 201 counts as success here, whereas a replacement also takes 200.
  return { cardId, keyEpoch: steps.frame.read(answer, F41_DEFAULT_CODE, [201]).number('keyEpoch') };
}

/** The lost card can't sign: the two proofs and the server's own authorization stand for it. */
export async function recoverLostCardReplacement(steps: BindingSteps, input: LostCardReplacement) {
  const { lostCardId, newCardId, expectedCurrentKeyEpoch, f50ReauthProof, f43SmsFactorProof } = input;
  // One key serves both requests. A key made here isn't returned, so a caller who may have to
  // repeat the call must pass its own from the start.
  const { idempotencyKey = randomUUID(), replacementReason = 'lost' } = input;
  const { identity } = await steps.requirePresence();
  await steps.verifyPin(input.pin);
  const newEntry = keyEntryOf(await steps.exportPubkeys(identity));
  const authorization = await steps.askAsOwner(
    {
      method: 'POST',
      path: '/card-bindings/replacement-authorization',
      body: {
        lostCardId,
        newCardId,
        expectedCurrentKeyEpoch,
        newCardSignFingerprint: newEntry.signFingerprint,
        newCardEncFingerprint: newEntry.encFingerprint,
        idempotencyKey,
      },
    },
    [201],
  );
  const reply = await steps.askAsOwner(
    {
      method: 'POST',
      path: pathWith`/keydir/${lostCardId}/lost-card-replace`,
      headers: { [XCARDSIG_HEADERS.endpointScope]: 'lost-card-replacement' },
      body: {
        newCardId,
        expectedCurrentKeyEpoch,
        newEntry,
        f50ReauthProof,
        f43SmsFactorProof,
        f41ReplacementBindingToken: authorization.text('replacementBindingToken'),
        idempotencyKey,
        replacementReason,
      },
    },
    [201, 200],
  );
  // The server's own word goes first, even a `false` with status 200. Without it, 200 means
  // replayed and 201 means new.
  const { replayed } = reply.fields;
  return {
    cardId: lostCardId,
    keyEpoch: reply.number('keyEpoch'),
    replayed: typeof replayed === 'boolean' ? replayed : reply.status === 200,
  };
}
