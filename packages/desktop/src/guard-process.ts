/** Closes the ways into this process that Node leaves open. A program imports it before anything else. */

// The signal opens Node's debug port, to every user of the machine.
if (process.platform !== 'win32') process.on('SIGUSR1', () => undefined);
// One that came while the program was still being read has opened it already.
if (!/--inspect/.test(`${process.execArgv} ${process.env.NODE_OPTIONS}`)) {
  process.getBuiltinModule('node:inspector').close();
}

// With "0" any server would pass for the service.
delete process.env.NODE_TLS_REJECT_UNAUTHORIZED;
