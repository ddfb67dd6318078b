/**
 * What main process and card host say to each other. Records travel as they are: bytes as bytes, 64-bit integers
 * as such.
 */

/** A call that takes no arguments. */
type None = Record<never, never>;

interface Volume {
  /** Full Windows path of the space file. */
  fileName: string;
  deviceIndex: number;
  /** One letter A to Z. */
  driveLetter: string;
}

/** Every driver function the client calls, with its arguments and what it gives on success. */
export interface DriverFunctions {
  QCRDGetCardCnt: { args: None; value: { cnt: number } };
  QCRDCheckCardPresent: { args: None; value: { present: boolean } };
  QCRDQueryCardInfo: { args: None; value: { sSN: Uint8Array; nSNLen: number; cardStatus: number } };
  QCRDVerifyPinCode: { args: { pin: string }; value: unknown };
  QCRDQuerySessionState: { args: None; value: { hasActiveDecryptSession: boolean } };
  QCRDGetVersion: { args: None; value: DriverVersion };
  /** With 0 it only registers for the notification. Waiting calls no other driver function. */
  QCRDWaitCardChange: { args: { timeoutMs: number }; value: { changed: boolean; supported: boolean } };
  QCRDCardLoginOut: { args: None; value: unknown };

  QCRDFormatVolume: { args: { param: Volume & { allocSize: bigint } }; value: unknown };
  /** Soft: with a key from outside the card. */
  QCRDMountVolume: {
    args: { param: Volume; bSoft: false } | { param: Volume; bSoft: true; nativeKeyRef: string };
    value: unknown;
  };
  QCRDQueryVolumeState: { args: { deviceIndex: number }; value: DriverVolumeState };
  QCRDDismountVolume: { args: { driveLetter: string; bForce: boolean }; value: unknown };
  /** Bit 0: the space file can be grown. */
  QCRDQueryCapabilities: { args: None; value: { flags: number } };
  QCRDExpandVolumeFile: { args: { fileName: string; newSize: bigint }; value: unknown };
  QCRDExtendMountedVolume: { args: { driveLetter: string }; value: unknown };

  QCRDSetPinCode: { args: { oldPin: string; newPin: string }; value: unknown };
  QCRDGetChallengeCode: { args: None; value: { clgCode: Uint8Array } };
  QCRDUnlockCard: { args: ChallengeAnswer; value: unknown };
  /** `pin17`: the new PIN's bytes, then zero bytes. */
  QCRDResetPin: { args: ChallengeAnswer & { pin17: Uint8Array }; value: unknown };
  QCRDZeroSetCard: { args: ChallengeAnswer; value: unknown };

  QCRDImportKey: { args: { key: Uint8Array; keyLen: number }; value: unknown };
  /** Points as X then Y. */
  QCRDExportPubkeys: { args: None; value: { pubkeySign: Uint8Array; pubkeyEnc: Uint8Array } };
  /** r then s. */
  QCRDSm2SignIn: { args: { data: Uint8Array }; value: { sign: Uint8Array } };
  QCRDEvEncFile_FPGA: { args: { pke: Uint8Array; plainPath: string; cipherPath: string }; value: unknown };
  QCRDEvDecFile_FPGA: { args: { cipherPath: string; plainPath: string }; value: unknown };

  /** A new session key in a slot of the card, and the same key encrypted to `pke`. */
  QCRDGmGenSessionKey: { args: { pke: Uint8Array }; value: { slot: number; wrap: Uint8Array } };
  QCRDGmImportSessionKey: { args: { wrap: Uint8Array }; value: { slot: number } };
  QCRDGmDestroySessionKey: { args: { slot: number }; value: unknown };
  /** Whole 4096-byte units; unit i of the data has the number `firstUnit` + i. */
  QCRDGmXtsUnits: {
    args: { slot: number; firstUnit: number; data: Uint8Array; encrypt: boolean };
    value: { data: Uint8Array };
  };
  /** The context is the whole state of a digest: one kept from earlier goes on where it stopped. */
  QCRDGmSm3Init: { args: None; value: { ctx: Uint8Array } };
  QCRDGmSm3Update: { args: { ctx: Uint8Array; data: Uint8Array }; value: { ctx: Uint8Array } };
  QCRDGmSm3Final: { args: { ctx: Uint8Array }; value: { hash: Uint8Array } };
  QCRDGmGetAlgAbility: { args: None; value: unknown };

  QCRDBindCurMac: { args: None; value: unknown };
  QCRDUnbindMac: { args: { mac: Uint8Array }; value: unknown };
  /** `bindedMac`: 6 bytes for each bound computer, in order. */
  QCRDQueryBindedMac: {
    args: None;
    value: {
      curMacIndexOneBased: number;
      hasBindedCnt: number;
      leftBindedCnt: number;
      bindedMac: Uint8Array;
    };
  };
}

export interface DriverVersion {
  sdkVersion: unknown;
  requiredDriverProtocol: unknown;
  loadedDriverProtocol: unknown;
  controlDevicePresent: unknown;
  compatible: unknown;
}

export interface DriverVolumeState {
  state: number;
  ready: boolean;
  mountGeneration: unknown;
  loginSessionId: unknown;
  cardId: unknown;
  hostFileSize: unknown;
}

/** The card's challenge, the service's random value, and the service's signature over both. */
export interface ChallengeAnswer {
  rb: Uint8Array;
  ra: Uint8Array;
  sab: Uint8Array;
}

export type DriverFunction = keyof DriverFunctions;
export type DriverValue<F extends DriverFunction> = DriverFunctions[F]['value'];

/** A driver function's name with its arguments beside it. */
export type QcrdCommand<F extends DriverFunction = DriverFunction> = {
  [Name in F]: { fn: Name } & DriverFunctions[Name]['args'];
}[F];

export type QcrdResult<Value = unknown> =
  | { ok: true; value: Value }
  | {
      ok: false;
      /** The driver's status, 1 to 31 known. */
      qcrdCode: number;
      nativeMessage?: string;
      /** Tries left, after a wrong PIN. */
      out?: { leftRetryCnt: number };
    };

/** Main process to card host. */
export interface NativeHostCall {
  kind: 'call';
  id: string;
  /** Grows each time the card host had to be started anew. */
  generation: number;
  timeoutMs: number;
  cmd: QcrdCommand;
}

/** Card host to main process: exactly one for each call, in any order. */
export type NativeHostReply =
  | { kind: 'callOk'; id: string; generation: number; result: QcrdResult }
  | { kind: 'callError'; id: string; generation: number; error: NativeHostError }
  | { kind: 'disposed' };

/** The card host could not carry out the call. */
export interface NativeHostError {
  /** Holds "not declared" when the driver library lacks the function. */
  message: string;
  name: string;
  isNativeCrash?: boolean;
  fn?: string;
}
