import { createHmac } from 'node:crypto';
import { windowsPath } from '@corvel/windows-files';

/** No secret, and the same on every installation: with another one no card would find its folders. */
export const CARD_SCOPE_DOMAIN_SALT = 'qzr.lockbox.deriv-id.w7';

/** The folders of the installation that hold one folder for each card. */
export type CardArea = 'space' | 'vault' | 'conversation' | 'tasks';

/** Stands for a card in folder names and key labels, where its serial must not. */
export function deriveCardScopeId(cardSn: string): string {
  const serial = cardSn.trim();
  if (serial === '') throw new Error('deriveCardScopeId: empty card SN');
  return createHmac('sha256', CARD_SCOPE_DOMAIN_SALT).update(serial).digest('hex').slice(0, 32);
}

/** Where a card's data of that area lie. The folder is not made here. */
export function cardFolder(installDir: string, area: CardArea, cardSn: string): string {
  return windowsPath.join(installDir, area, deriveCardScopeId(cardSn));
}
