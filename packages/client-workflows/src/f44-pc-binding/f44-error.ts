/*
 * Gives one set of F44 codes to refusals from two sides: the server's, by table or by prefix, and
 * the card's, by a table of its own.
 */
import { WorkflowError } from '../frame/workflow-error';

export class F44Error extends WorkflowError {
  override readonly name = 'F44Error';
}

export const F44_DEFAULT_CODE = 'F44_BIND_SERVER_UNREACHABLE';

const WIRE_TO_FACADE: ReadonlyMap<string, string> = new Map([
  ['F50_PC_ALREADY_BOUND', 'F44_ALREADY_BOUND'],
  ['F50_PC_BINDING_REVOKED', 'F44_CARD_PC_BINDING_REVOKED'],
  ['F50_PC_NOT_BOUND', 'F44_NOT_BOUND'],
]);

/** This client's word for a code of the server. */
export function facadeOf(code: string): string {
  // A code outside the table only changes a leading F50_ to F44_; one without that prefix comes
  // back as it is.
  return WIRE_TO_FACADE.get(code) ?? code.replace(/^F50_/, 'F44_');
}

const ADAPTER_TO_FACADE = {
  NO_MAC_SPACE: 'F44_PC_LIMIT_REACHED',
  MAC_HAS_BIND: 'F44_ALREADY_BOUND',
  GET_MAC_ERR: 'F44_MAC_READ_FAILED',
  MAC_NOT_BIND: 'F44_NOT_BOUND',
  CARD_NOT_LOGIN: 'F44_CARD_NOT_LOGIN',
  CARD_NOT_EXIST: 'F44_CARD_NOT_LOGIN',
  ADAPTER_CARD_CHANGED: 'F44_CARD_NOT_LOGIN',
};

export type MacRefusalCode = keyof typeof ADAPTER_TO_FACADE;

export function cardRefusal(step: string, code: MacRefusalCode): F44Error {
  return new F44Error(ADAPTER_TO_FACADE[code], 0, `${step} ${code}`);
}
