import { API_VERSION_PREFIX, type CardSigRequest, XCARDSIG_HEADERS } from '@corvel/contract';
import { CardSigSigner } from '../f50-card-sig/card-sig-signer';
import { base64url, fieldsToSign } from '../frame/encodings';
import type { F44CardPort } from './pc-binding-steps';

export const F44_BOOTSTRAP_COMMIT_SIG_DOMAIN = 'nsj:c63:znbbfxqde-xzssty-pnuz-jlk:m2';

/** `path` is the transport's here, without the version in front. */
export interface CommitToSign extends CardSigRequest {
  cardId: string;
  accountDeviceId: string;
  cardPcBindingId: string;
  bindingNonce: string;
  encryptedPcMacForMain: string;
}

/** Gives the value of "x-card-sig", and what else the request must carry for it. */
export type CommitCardSigner = (
  commit: CommitToSign,
) => Promise<{ header: string; extraHeaders?: Readonly<Record<string, string>> }>;

type SigningCard = Pick<F44CardPort, 'signCardSig'>;

export function buildBootstrapCommitCardSigData(commit: CommitToSign): Uint8Array {
  const { accountDeviceId, cardId, cardPcBindingId, bindingNonce, encryptedPcMacForMain } = commit;
  const fields = [accountDeviceId, cardId, cardPcBindingId, bindingNonce, encryptedPcMacForMain];
  return fieldsToSign([F44_BOOTSTRAP_COMMIT_SIG_DOMAIN, ...fields]);
}

/** The card's signature over the commit's fields, and nothing around it. */
export function bareCommitSigner(card: SigningCard): CommitCardSigner {
  return async (commit) => ({
    header: base64url(await card.signCardSig(buildBootstrapCommitCardSigData(commit))),
  });
}

/** What the service expects: the whole request signed, with the header that names the new binding. */
export function createCommitSigner(card: SigningCard): CommitCardSigner {
  return async ({ method, path, bodyBytes, cardId, accountDeviceId, cardPcBindingId }) => {
    const extraHeaders = { [XCARDSIG_HEADERS.cardPcBindingId]: cardPcBindingId };
    const signer = new CardSigSigner({
      signer: { signInCard: (data) => card.signCardSig(data) },
      resolveContext: () => ({ cardId, keyEpoch: 0, accountDeviceId }),
      signedHeaders: [XCARDSIG_HEADERS.accountDeviceId, XCARDSIG_HEADERS.cardPcBindingId],
    });
    const header = await signer.sign({ method, path: API_VERSION_PREFIX + path, bodyBytes }, extraHeaders);
    return { header, extraHeaders };
  };
}
