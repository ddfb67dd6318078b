import { log } from '@corvel/log';

/** A failure that nobody caught doesn't end the client: its space would stay open and its jobs break off. */
export function outliveFaults(): void {
  const report = (fault: unknown) => log.error('[client] unexpected failure', fault);
  process.on('unhandledRejection', report);
  process.on('uncaughtException', report);
  // The terminal that shows the log may be closed before the client.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
}
