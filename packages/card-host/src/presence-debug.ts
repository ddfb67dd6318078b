import { log } from '@corvel/log';

/** Writes one line about what presence does; absent unless somebody looks for a fault. */
export type PresenceDebug = (line: string) => void;

export function createPresenceDebug(): PresenceDebug {
  return (line) => {
    const now = new Date();
    const two = (value: number) => String(value).padStart(2, '0');
    const clock = `${two(now.getHours())}:${two(now.getMinutes())}:${two(now.getSeconds())}`;
    const millis = String(now.getMilliseconds()).padStart(3, '0');
    log.info(`[presence-dbg] ${clock}.${millis} ${line}`);
  };
}

/** Enough of a serial to tell two cards apart. */
export function serialHint(serial: string): string {
  const shown = serial.length <= 6 ? serial : `${serial.slice(0, 2)}..${serial.slice(-4)}`;
  return `len${serial.length}:${shown}`;
}

export function statusHint(byte: number): string {
  const bit = (value: number) => ((byte & value) === 0 ? 0 : 1);
  const flags = `act=${bit(4)} bound=${bit(16)} login=${bit(2)} lock=${bit(8)} fault=${bit(1)}`;
  return `0x${byte.toString(16).padStart(2, '0')}[${flags}]`;
}

/** Runs a call to the card and writes its answer and how long it took. */
export async function traced<T>(
  debug: PresenceDebug | undefined,
  what: string,
  call: () => Promise<T>,
  show: (value: T) => string = String,
): Promise<T> {
  if (debug === undefined) return call();
  const begun = Date.now();
  const took = () => `${Date.now() - begun}ms`;
  try {
    const value = await call();
    debug(`${what} = ${show(value)} (${took()})`);
    return value;
  } catch (error) {
    debug(`${what} failed: ${error} (${took()})`);
    throw error;
  }
}
