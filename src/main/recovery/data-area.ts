import type { AreaCheck, RecoveryArea } from '#shared/recovery';

/** What an area that keeps the user's data does for the move to a replacement card. */
export interface DataArea {
  /**
   * Whether the area's data can be reached with this card, which is the verified one. A failure counts as
   * "unknown". The vault and the conversations are asked only when the card's folder has entries.
   */
  verifyRecovery(cardSn: string): Promise<AreaCheck>;
  /**
   * Whether this card's folder, which has entries, holds anything of the user's. One that doesn't is given up for
   * the predecessor's folder. Without this function every folder with entries is in use.
   */
  isInUse?(cardSn: string): Promise<boolean>;
  /** Lets go of the area's files, runs `move`, and however that ends opens what lies there then. */
  whileClosed?(move: () => Promise<void>): Promise<void>;
}

export type DataAreas = Partial<Record<RecoveryArea, DataArea>>;
