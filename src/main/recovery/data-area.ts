import type { AreaCheck, RecoveryArea } from '#shared/recovery';

/** What an area that keeps the user's data does for the move to a replacement card. */
export interface DataArea {
  /**
   * Whether the area's data can be reached with this card, which is the verified one. A failure counts as
   * "unknown". The vault and the conversations are asked only when the card's folder has entries.
   */
  verifyRecovery(cardSn: string): Promise<AreaCheck>;
  /**
   * Whether this card's folder holds anything of the user's that lies nowhere else; told from its files alone. One that
   * doesn't makes way for a predecessor's, and for no successor is it moved. Without this function every folder with
   * entries is in use.
   */
  isInUse?(cardSn: string): Promise<boolean>;
  /**
   * Lets go of the area's files, runs `move`, and however that ends opens what lies there then. What can't be opened
   * shows in the area's own status: it is no failure of the move. `cards`: the serials of the two that the folder may
   * change between, for records that name their card.
   */
  whileClosed?(move: () => Promise<void>, cards?: { from: string; to: string }): Promise<void>;
}

export type DataAreas = Partial<Record<RecoveryArea, DataArea>>;
