import { createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { newRunFolder } from './run-folders';

/** A message box as the client asked for it, or a file dialog with its proposed path. Paths are native. */
export interface ShownDialog {
  kind: 'message' | 'open' | 'save';
  style?: 'warning' | 'info';
  title?: string;
  message?: string;
  detail?: string;
  buttons?: string[];
  path?: string;
}

/** What the user does: choose a button by its index, choose a path, or close the dialog. */
export type DialogAnswer = { button: number } | { path: string } | 'close';

export interface Dialogs {
  /** All so far, in the order in which they appeared. */
  readonly shown: readonly ShownDialog[];
  /** Answers the dialog that is open, or else the next ones. Without an answer a dialog stays open. */
  answer(...answers: DialogAnswer[]): void;
}

export interface Power {
  suspend(): void;
  resume(): void;
}

interface BrowserCall {
  endpoint: string;
  /** Lets the client go on with this browser. */
  release(): void;
}

/** Where the programs that stand in for the system's own ones call the test. */
export class TestLine {
  readonly path = join(newRunFolder(), 'line');
  /** Addresses and native paths that the client had opened. */
  readonly opened: string[] = [];
  readonly dialogs: Dialogs;
  readonly power: Power;
  private readonly shown: ShownDialog[] = [];
  private readonly answers: DialogAnswer[] = [];
  private openDialogs: Socket[] = [];
  private readonly powerPrograms = new Set<Socket>();
  private readonly server = createServer((socket) => this.take(socket));
  private onBrowser: (call: BrowserCall) => void = () => {};

  constructor() {
    this.dialogs = {
      shown: this.shown,
      answer: (...answers) => {
        this.answers.push(...answers);
        this.answerDialogs();
      },
    };
    this.power = { suspend: () => this.tellPower('suspend'), resume: () => this.tellPower('resume') };
    this.server.listen(this.path);
    this.server.unref();
  }

  /** The next browser that the client starts; it waits until released. */
  nextBrowser(): Promise<BrowserCall> {
    return new Promise((done) => {
      this.onBrowser = done;
    });
  }

  private take(socket: Socket): void {
    socket.on('error', () => undefined);
    socket.unref();
    socket.once('close', () => {
      this.powerPrograms.delete(socket);
      this.openDialogs = this.openDialogs.filter((dialog) => dialog !== socket);
    });
    const lines = createInterface({ input: socket });
    // A killed client resets its sockets, and the reader repeats their errors as its own.
    lines.on('error', () => undefined);
    lines.on('line', (text) => {
      const message = JSON.parse(text);
      if (message.program === 'dialog') {
        this.shown.push(message.question);
        this.openDialogs.push(socket);
        this.answerDialogs();
      } else if (message.program === 'open') this.opened.push(message.target);
      else if (message.program === 'power') this.powerPrograms.add(socket);
      else if (message.endpoint) {
        this.onBrowser({ endpoint: message.endpoint, release: () => void socket.write('"go"\n') });
      }
    });
  }

  private answerDialogs(): void {
    while (this.openDialogs.length > 0 && this.answers.length > 0) {
      const answer = this.answers.shift();
      this.openDialogs.shift()?.write(`${JSON.stringify(answer === 'close' ? {} : answer)}\n`);
    }
  }

  private tellPower(event: string): void {
    for (const program of this.powerPrograms) program.write(`${JSON.stringify(event)}\n`);
  }
}
