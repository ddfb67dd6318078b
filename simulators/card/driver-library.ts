/*
 * Holds the order of each driver function's arguments as data and derives the library's type from
 * it. The table serves twice: the card host reads it at run time to turn named arguments into
 * positional ones, and the compiler takes the parameter lists from it. A function that isn't
 * listed here is refused by the host as not declared.
 */
import type { DriverFunction, DriverFunctions, DriverValue, QcrdResult } from '@corvel/native-card/protocol';

/**
 * This checks that each name exists in the protocol, not that the list is complete or in the right
 * order.
 */
type ArgumentNames = { [Fn in DriverFunction]?: readonly (keyof DriverFunctions[Fn]['args'])[] };

/** The order in which the driver library takes each function's arguments. */
export const PARAMETERS = {
  QCRDGetCardCnt: [],
  QCRDCheckCardPresent: [],
  QCRDQueryCardInfo: [],
  QCRDVerifyPinCode: ['pin'],
  QCRDQuerySessionState: [],
  QCRDGetVersion: [],
  QCRDWaitCardChange: ['timeoutMs'],
  QCRDCardLoginOut: [],
  QCRDFormatVolume: ['param'],
  QCRDMountVolume: ['param', 'bSoft'],
  QCRDQueryVolumeState: ['deviceIndex'],
  QCRDDismountVolume: ['driveLetter', 'bForce'],
  QCRDQueryCapabilities: [],
  QCRDExpandVolumeFile: ['fileName', 'newSize'],
  QCRDExtendMountedVolume: ['driveLetter'],
  QCRDSetPinCode: ['oldPin', 'newPin'],
  QCRDGetChallengeCode: [],
  QCRDUnlockCard: ['rb', 'ra', 'sab'],
  QCRDResetPin: ['rb', 'ra', 'pin17', 'sab'],
  QCRDZeroSetCard: ['rb', 'ra', 'sab'],
  QCRDImportKey: ['key', 'keyLen'],
  QCRDExportPubkeys: [],
  QCRDSm2SignIn: ['data'],
  QCRDGmGenSessionKey: ['pke'],
  QCRDGmImportSessionKey: ['wrap'],
  QCRDGmDestroySessionKey: ['slot'],
  QCRDGmXtsUnits: ['slot', 'firstUnit', 'data', 'encrypt'],
  QCRDGmSm3Init: [],
  QCRDGmSm3Update: ['ctx', 'data'],
  QCRDGmSm3Final: ['ctx'],
  QCRDBindCurMac: [],
  QCRDUnbindMac: ['mac'],
  QCRDQueryBindedMac: [],
} as const satisfies ArgumentNames;

export type DeclaredFunction = keyof typeof PARAMETERS;

/**
 * Walks the names one by one: `['param', 'bSoft']` gives a tuple of the types of `param` and
 * `bSoft`. It needs the exact tuples that `as const` keeps; a plain array of names would end as
 * `[]`.
 */
type InOrder<Args, Names> = Names extends readonly [infer Name, ...infer Rest]
  ? [Name extends keyof Args ? Args[Name] : never, ...InOrder<Args, Rest>]
  : [];

type Answer<Fn extends DeclaredFunction> = QcrdResult<DriverValue<Fn>>;

/**
 * The card driver as the card host sees it: functions by name, arguments in order. One that the library at
 * hand doesn't have is missing here.
 */
export type DriverLibrary = {
  [Fn in DeclaredFunction]?: (
    ...args: InOrder<DriverFunctions[Fn]['args'], (typeof PARAMETERS)[Fn]>
  ) => Answer<Fn> | Promise<Answer<Fn>>;
};
