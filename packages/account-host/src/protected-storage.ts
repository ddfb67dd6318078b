/** Turns small secrets into bytes that only this user on this computer can read. */
export interface ProtectedStorageCodec {
  isAvailable(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export function canProtect(codec: ProtectedStorageCodec): boolean {
  try {
    return codec.isAvailable();
  } catch {
    return false;
  }
}
