import { GIB } from '#shared/storage-sizes';

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'] as const;

/** A size as people read it, in steps of 1024: whole bytes, then at most two decimals. */
export function formatBytes(bytes: number): string {
  let value = bytes;
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit++;
  }
  const rounded = unit === 0 ? Math.round(value) : Math.round(value * 100) / 100;
  return `${rounded} ${UNITS[unit]}`;
}

/** Room on a disk: always two decimals, and never "0.00" for something that is there. */
export function formatGiB(bytes: number): string {
  const value = bytes / GIB;
  return value > 0 && value < 0.005 ? '<0.01 GiB' : `${value.toFixed(2)} GiB`;
}

const DECIMAL_UNITS = [
  { unit: 'GB', size: 1e9, progressDecimals: 2 },
  { unit: 'MB', size: 1e6, progressDecimals: 1 },
  { unit: 'KB', size: 1e3, progressDecimals: 0 },
] as const;

const decimalUnitOf = (bytes: number) => DECIMAL_UNITS.find(({ size }) => bytes >= size);

/** Sizes in the cloud space, in steps of 1000 as the service counts them: at most three digits that matter. */
export function formatDecimalBytes(bytes: number): string {
  const found = decimalUnitOf(bytes);
  if (!found) return `${Math.max(0, bytes)} B`;
  const value = bytes / found.size;
  const shown = value >= 100 ? Math.floor(value) : Number(value.toFixed(value >= 10 ? 1 : 2));
  return `${shown} ${found.unit}`;
}

/** A count that runs, in steps of 1000: each unit keeps its decimals, so that the text stays in place. */
export function formatTaskBytes(bytes: number): string {
  const found = decimalUnitOf(bytes);
  return found ? `${(bytes / found.size).toFixed(found.progressDecimals)} ${found.unit}` : `${bytes} B`;
}
