/** As the card reports it. Refused, unlocked and without tries left: the card gave no answer. */
export interface PinVerifyOutcome {
  ok: boolean;
  leftRetryCnt: number;
  locked: boolean;
}
