/** Why the service doesn't start, and what to do about it. */

/** Another service writes the same data; two of them would lose what either was given. */
export class FolderInUse extends Error {}

export interface Start {
  port: number;
  folder: string;
  platform: NodeJS.Platform;
  /** Of the client that was started with it, as `CVL_INSTANCE` names it. */
  instance: string | undefined;
}

/** One that runs would only show its window again, and never find the service. */
const THEN = 'Then quit this client and start it again.';

export function whyNotStarted(error: unknown, start: Start): string {
  const { port, folder } = start;
  const { code, syscall, stack = String(error) } = error as NodeJS.ErrnoException;
  if (error instanceof FolderInUse) {
    return `The data in ${folder} is in use by a service on another port. Quit the clients that were started with that one. ${THEN}`;
  }
  if (code === 'ERR_SOCKET_BAD_PORT') {
    return `CVL_SERVER_PORT is no port: it takes a number from 1 to 65535. Correct it. ${THEN}`;
  }
  if (syscall === 'listen') {
    const reason = code === 'EADDRINUSE' ? 'is used by another program' : "isn't open to programs of yours";
    return `Port ${port} ${reason}. Quit this client, and start it with another port and the same data:\n\n${otherPort(start)}\n`;
  }
  switch (code) {
    case 'ENOSPC':
    case 'EDQUOT':
      return `The disk with ${folder} is full. Make room on it. ${THEN}`;
    case 'EACCES':
    case 'EPERM':
    case 'EROFS':
      return `You may not write the service's data in ${folder}. Get the right to change that folder and all in it. ${THEN}`;
    case 'ENOTDIR':
    case 'EEXIST':
    case 'ENOENT':
      return `The service can't keep its data in ${folder}: that can't be a folder. Name another one in CVL_SERVER_FOLDER. ${THEN}`;
  }
  if (code === 'EIO' || error instanceof SyntaxError) {
    return `The service's data in ${folder} is damaged. Keep that folder, and put its latest backup in its place. ${THEN}`;
  }
  return `An error of its own keeps the service from starting. Quit this client and start it again; if that doesn't help, report this:\n${stack}`;
}

/** Without the folder, the other port would have data of its own: no account, and no keys of the card's. */
function otherPort({ port, folder, platform, instance }: Start): string {
  const settings = Object.entries({
    ...(instance && { CVL_INSTANCE: instance }),
    CVL_SERVER_PORT: String(port + (port < 60_000 ? 1000 : -1000)),
    CVL_SERVER_FOLDER: folder,
  });
  if (platform === 'win32') {
    return [...settings.map(([name, value]) => `set "${name}=${value}"`), 'npm start'].join('\n');
  }
  const quoted = (value: string) =>
    /^[\w./-]+$/.test(value) ? value : `'${value.replaceAll("'", `'\\''`)}'`;
  return [...settings.map(([name, value]) => `${name}=${quoted(value)}`), 'npm start'].join(' ');
}
