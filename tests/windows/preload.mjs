// Runs before each program on the test's Windows computer: passes by what Wine gets wrong, and stands in for what it
// doesn't have.
import childProcess from 'node:child_process';
import { syncBuiltinESMExports } from 'node:module';
import { Socket } from 'node:net';
import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';

// The client was built on Linux: the tools for it are installed for that system alone.
if (basename(process.argv[1] ?? '') === 'build.mjs') process.exit();

// Wine refuses to connect a socket that has a keep-alive time.
Socket.prototype.setKeepAlive = function () {
  return this;
};

const PLAYED = ['browser.exe', 'dialog.exe'];
const relay = fileURLToPath(new URL('relay.mjs', import.meta.url));
const { execFileSync, spawn } = childProcess;

childProcess.spawn = (command, args, options) =>
  PLAYED.includes(basename(command))
    ? spawn(process.execPath, [relay, basename(command, '.exe'), ...args], options)
    : spawn(command, args, options);

/** PowerShell seals and opens the client's key: turning each bit over does both. */
childProcess.execFileSync = (command, args, options) =>
  basename(command) === 'powershell.exe'
    ? Buffer.from(options.input, 'base64')
        .map((byte) => byte ^ 0xff)
        .toString('base64')
    : execFileSync(command, args, options);

syncBuiltinESMExports();
