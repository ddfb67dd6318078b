/**
 * A Windows computer as far as this machine can play one: Windows' own Node under Wine, and a user whose name has a
 * blank and Chinese letters. Browser and dialogs run on the Linux side, and belong to the test as in other clients.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, openSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { pathToFileURL } from 'node:url';
// @ts-expect-error Plain scripts, without types.
import { findBrowser, root } from '../../scripts/setup.mjs';
import { cardLevers } from '../../simulators/card/levers';
import { BridgeContext } from '../client/bridge-context';
import { eventually } from '../client/eventually';
import { freePort } from '../client/free-port';
import { newRunFolder } from '../client/run-folders';
import type { Client } from '../client/start-client';
import { TestLine } from '../client/test-line';

const USER = '李 明';
export const USER_FOLDER = `C:\\users\\${USER}`;

/** The programs that share the terminal, and so its Ctrl+C. */
const AT_THE_TERMINAL = /[\\/](start\.mjs|index\.js|native-host\.js)/;

/** Wine shows this machine's own files as the drive "Z:". */
const shownByWine = (path: string) => `Z:${path.replaceAll('/', '\\')}`;

export interface WindowsClient extends Pick<Client, 'invoke'> {
  /** Settles with the exit code of the start script. */
  readonly ended: Promise<number | null>;
}

export class WindowsComputer {
  private readonly folder = newRunFolder();
  private readonly prefix = join(this.folder, 'wine');
  /** Native path of the user's folder. */
  readonly userFolder = this.nativePath(USER_FOLDER);
  readonly card = cardLevers(join(this.userFolder, 'AppData/Local/corvel/card'));
  private readonly line = new TestLine();
  readonly dialogs = this.line.dialogs;
  private readonly terminalFile = join(this.folder, 'terminal');
  /** Windows' Node can write to a file of this side, but not to a pipe. */
  private readonly output = openSync(this.terminalFile, 'a');
  private readonly relay = createServer({ allowHalfOpen: true }, (socket) => this.answer(socket));
  private readonly played: ChildProcess[] = [];
  private env: NodeJS.ProcessEnv = {};

  /** Takes the path of Windows' node.exe. */
  constructor(private readonly node: string) {}

  async boot(): Promise<void> {
    await once(this.relay.listen(0, '127.0.0.1'), 'listening');
    const preload = pathToFileURL(join(root, 'tests/windows/preload.mjs')).href;
    this.env = {
      PATH: process.env.PATH,
      USER,
      // Wine would make links to the home of the user's folders.
      HOME: join(this.folder, 'none'),
      TMPDIR: this.folder,
      LC_ALL: 'C.UTF-8',
      WINEPREFIX: this.prefix,
      WINEDEBUG: '-all',
      // No questions about packages to download, and no menu entries.
      WINEDLLOVERRIDES: 'mscoree,mshtml,winemenubuilder.exe=',
      NODE_OPTIONS: `--import=${preload.replace('file:///', 'file:///Z:/')}`,
      TEST_RELAY: String((this.relay.address() as AddressInfo).port),
      CVL_SERVER_PORT: String(await freePort()),
      CVL_BROWSER: 'browser.exe',
      CVL_DIALOG_PROGRAM: 'dialog.exe',
    };
    mkdirSync(this.prefix);
    await this.run('wineboot', '-i');
    // Node refuses the version that Wine begins with.
    await this.run('reg', 'add', 'HKCU\\Software\\Wine', '/v', 'Version', '/d', 'win10', '/f');
  }

  /** `npm start`, until the window is there. */
  async startClient(): Promise<WindowsClient> {
    const called = this.line.nextBrowser();
    const start = spawn('wine', [this.node, shownByWine(join(root, 'scripts/start.mjs'))], {
      cwd: this.userFolder,
      env: this.env,
      stdio: ['ignore', this.output, this.output],
    });
    const ended = once(start, 'exit').then(([code]) => code as number | null);
    const early = ended.then((code) => {
      throw new Error(`the client ended at its start, code ${code}`);
    });
    const browser = await Promise.race([called, early]);
    const bridge = await BridgeContext.attach(browser.endpoint);
    browser.release();
    let requests = 0;
    return {
      ended,
      invoke: (method, params) =>
        bridge.send({ v: 1, lane: 'control', kind: 'request', id: `t${requests++}`, method, params }),
    };
  }

  /** Opens it as an editor does that lets nobody else change it. Gives what closes it. */
  async openInEditor(path: string): Promise<() => Promise<void>> {
    const hold = `
      const { openSync, constants } = require('node:fs');
      openSync(${JSON.stringify(path)}, constants.O_RDONLY | 0x10000000);
      console.log('[editor] open');
      setInterval(() => {}, 1000);`;
    const said = this.terminal().length;
    const editor = spawn('wine', [this.node, '-e', hold], {
      env: this.env,
      stdio: ['ignore', this.output, this.output],
    });
    await eventually(() => {
      if (!this.terminal().slice(said).includes('[editor]')) throw new Error('the editor has not opened it');
    });
    return async () => {
      editor.kill('SIGKILL');
      await once(editor, 'exit');
    };
  }

  /** All that the client has written so far. */
  terminal(): string {
    return readFileSync(this.terminalFile, 'utf8');
  }

  pressCtrlC(): void {
    for (const { pid, command } of this.processes()) {
      if (AT_THE_TERMINAL.test(command)) process.kill(pid, 'SIGINT');
    }
  }

  nativePath(path: string): string {
    return join(this.prefix, 'drive_c', ...path.split('\\').slice(1));
  }

  /** Ends every process of this computer, and removes it. */
  async remove(): Promise<void> {
    this.relay.close();
    for (const program of this.played) endGroup(program);
    await eventually(() => {
      const left = this.processes();
      for (const { pid } of left) process.kill(pid, 'SIGKILL');
      if (left.length > 0) throw new Error(`still running: ${left.map(({ command }) => command)}`);
      rmSync(this.folder, { recursive: true, force: true });
    });
  }

  private async run(...command: string[]): Promise<void> {
    const [code] = await once(spawn('wine', command, { env: this.env, stdio: 'ignore' }), 'exit');
    if (code !== 0) throw new Error(`${command.join(' ')}: exit code ${code}`);
  }

  private processes(): { pid: number; command: string }[] {
    return readdirSync('/proc').flatMap((pid) => {
      try {
        const isOurs = readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`WINEPREFIX=${this.prefix}\0`);
        return isOurs ? { pid: Number(pid), command: readFileSync(`/proc/${pid}/cmdline`, 'utf8') } : [];
      } catch {
        // No process, or one that has just ended.
        return [];
      }
    });
  }

  /** A relay says which program it stands for, then waits for a word before it passes anything on. */
  private answer(relay: Socket): void {
    let call = '';
    const listen = (words: Buffer) => {
      call += words;
      if (!call.endsWith('\n')) return;
      relay.off('data', listen);
      this.play(relay, JSON.parse(call));
      relay.write('\n');
    };
    relay.on('data', listen);
    // A killed client resets its sockets.
    relay.on('error', () => undefined);
  }

  private play(relay: Socket, [name, ...args]: string[]): void {
    const isBrowser = name === 'browser';
    const program = spawn(
      join(root, `tests/client/programs/${name}.mjs`),
      isBrowser ? this.browserArguments(args) : args,
      {
        env: {
          ...process.env,
          // What a browser leaves beside its profile goes with this computer.
          HOME: this.folder,
          TMPDIR: this.folder,
          TEST_LINE: this.line.path,
          TEST_BROWSER: findBrowser(),
        },
        stdio: isBrowser ? ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] : ['pipe', 'pipe', 'ignore'],
        // Such a program ends its whole group when the test has gone.
        detached: true,
      },
    );
    this.played.push(program);
    const [input, output] = program.stdio.slice(isBrowser ? 3 : 0) as [Writable, Readable];
    input.on('error', () => undefined);
    relay.pipe(input);
    output.pipe(relay);
  }

  /** The client takes this browser for one of Windows, which has a screen, no root and the profile on "C:". */
  private browserArguments(args: string[]): string[] {
    const onLinux = args.map((arg) =>
      arg.replace(/(?<=^--user-data-dir=).*/, (profile) => this.nativePath(profile)),
    );
    return [...onLinux, '--headless=new', '--no-sandbox'];
  }
}

function endGroup({ pid }: ChildProcess): void {
  try {
    process.kill(-pid!, 'SIGKILL');
  } catch {
    // Already gone.
  }
}
