type Level = 'log' | 'warn' | 'error';

/** Name, code and reason of an error are words of a program. Anything else in their place came from outside. */
const PROGRAM_WORD = /^[\w-]{1,64}$/;
const PLACE = /^\s+at .*?([\w.-]+\.[cm]?[jt]sx?)(?:\?[^:]*)?:(\d+):\d+\)?$/;
const MOST_PLACES = 4;
const MOST_CAUSES = 2;

/**
 * The one way into the log, for every process. A line tells what happened, never a PIN, a name, a path or any
 * content. Hand a caught error over as it is, behind the line: its message holds such things and is left out.
 */
export const log = {
  info: (line: string, fault?: unknown) => write('log', line, fault),
  warn: (line: string, fault?: unknown) => write('warn', line, fault),
  error: (line: string, fault?: unknown) => write('error', line, fault),
};

function write(level: Level, line: string, fault: unknown): void {
  const text = fault === undefined ? line : `${line} · ${describeFault(fault)}`;
  // A line break in somebody else's text would begin a line that looks like ours.
  console[level](text.replace(/[\p{Cc}\p{Zl}\p{Zp}\p{Bidi_Control}]+/gu, ' '));
}

/** The kind of a failure, the source lines that it came through and its causes, in one line. */
export function describeFault(fault: unknown, causes = MOST_CAUSES): string {
  if (!(fault instanceof Error)) return typeof fault;
  const { name, code, reason, kind, cause } = fault as Error & Record<'code' | 'reason' | 'kind', unknown>;
  const words = [name, code, reason, kind].filter(
    (word) => typeof word === 'number' || (typeof word === 'string' && PROGRAM_WORD.test(word)),
  );
  const places = placesOf(fault);
  if (places.length > 0) words.push(`(${places.join(' < ')})`);
  if (cause instanceof Error && causes > 0) words.push('from', describeFault(cause, causes - 1));
  return words.join(' ');
}

/** File names alone: the folder that the program lies in may be named after its user. */
function placesOf({ stack = '', message }: Error): string[] {
  return stack
    .replace(message, '')
    .split('\n')
    .map((line) => PLACE.exec(line))
    .filter((place) => place !== null)
    .slice(0, MOST_PLACES)
    .map(([, file, line]) => `${file}:${line}`);
}
