/**
 * A failure that nobody caught doesn't end the client: its space would stay open and its jobs break off. Messages
 * may hold paths and names, so the log gets only the kind of failure and where it happened.
 */
export function outliveFaults(): void {
  const report = (fault: unknown) => console.error(`[client] unexpected failure · ${describeFault(fault)}`);
  process.on('unhandledRejection', report);
  process.on('uncaughtException', report);
  // The terminal that shows the log may be closed before the client.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => undefined);
}

export function describeFault(fault: unknown): string {
  if (!(fault instanceof Error)) return typeof fault;
  const { code } = fault as { code?: unknown };
  const places = (fault.stack ?? '').split('\n').filter((line) => /^\s+at /.test(line));
  return [typeof code === 'string' ? `${fault.name} ${code}` : fault.name, ...places].join('\n');
}
