import { readFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';

/**
 * The few words of the X11 protocol that it takes to dress a window: who has which window, and what the window
 * manager is asked for. Numbers are little-endian; every request's length counts in units of four bytes.
 */

const Opcode = {
  changeAttributes: 2,
  queryTree: 15,
  internAtom: 16,
  changeProperty: 18,
  getProperty: 20,
  sendEvent: 25,
};
const ANY_TYPE = 0;
const EVENT_MASK = 1 << 11;
const PROPERTY_CHANGES = 1 << 22;
const PROPERTY_CHANGED = 28;
const CLIENT_MESSAGE = 33;
/** The events that a window manager listens to. */
const FOR_THE_MANAGER = (1 << 19) | (1 << 20);

interface Waiting {
  resolve: (reply: Buffer) => void;
  reject: (error: Error) => void;
}

function padded(length: number): number {
  return Math.ceil(length / 4) * 4;
}

export class XConnection {
  private readonly waiting: Waiting[] = [];
  private readonly atoms = new Map<string, Promise<number>>();
  private received = Buffer.alloc(0);
  private onProperty: (atom: number) => void = () => undefined;
  root = 0;

  private constructor(private readonly socket: Socket) {}

  static async open(display: string, env: NodeJS.ProcessEnv): Promise<XConnection> {
    const [, host = '', number = '0', screen = '0'] = /^(.*):(\d+)(?:\.(\d+))?$/.exec(display) ?? [];
    const local = host === '' || host === 'unix';
    const socket = local ? connect(`/tmp/.X11-unix/X${number}`) : connect(6000 + Number(number), host);
    const connection = new XConnection(socket);
    const setup = new Promise<Buffer>((resolve, reject) => connection.waiting.push({ resolve, reject }));
    const fail = () => {
      for (const call of connection.waiting.splice(0)) call.reject(new Error('no connection to the display'));
    };
    socket.on('error', fail);
    socket.on('close', fail);
    socket.on('data', (chunk) => connection.take(chunk));
    socket.unref();

    const [name, cookie] = authority(env, number);
    const hello = Buffer.alloc(12 + padded(name.length) + padded(cookie.length));
    hello.write('l');
    hello.writeUInt16LE(11, 2);
    hello.writeUInt16LE(name.length, 6);
    hello.writeUInt16LE(cookie.length, 8);
    name.copy(hello, 12);
    cookie.copy(hello, 12 + padded(name.length));
    socket.write(hello);
    connection.root = rootWindow(await setup, Number(screen));
    return connection;
  }

  close(): void {
    this.socket.destroy();
  }

  private take(chunk: Buffer): void {
    this.received = Buffer.concat([this.received, chunk]);
    for (;;) {
      const message = this.next();
      if (!message) return;
      this.received = this.received.subarray(message.length);
      // Code 0 is an error, 1 a reply; higher ones are events.
      if (this.root !== 0 && message.readUInt8(0) > 1) {
        if (message.readUInt8(0) === PROPERTY_CHANGED) this.onProperty(message.readUInt32LE(8));
        continue;
      }
      const call = this.waiting.shift();
      if (message.readUInt8(0) === 1) call?.resolve(message);
      else call?.reject(new Error('the display refused a request'));
    }
  }

  private next(): Buffer | null {
    const { received } = this;
    if (received.length < 8) return null;
    let length = 32;
    if (this.root === 0) length = 8 + received.readUInt16LE(6) * 4;
    else if (received.readUInt8(0) === 1) length = 32 + received.readUInt32LE(4) * 4;
    return received.length < length ? null : received.subarray(0, length);
  }

  private request(opcode: number, detail: number, body: Buffer): void {
    const head = Buffer.from([opcode, detail, 0, 0]);
    head.writeUInt16LE(1 + body.length / 4, 2);
    this.socket.write(Buffer.concat([head, body]));
  }

  private ask(opcode: number, detail: number, body: Buffer): Promise<Buffer> {
    this.request(opcode, detail, body);
    return new Promise((resolve, reject) => this.waiting.push({ resolve, reject }));
  }

  atom(name: string): Promise<number> {
    const known = this.atoms.get(name);
    if (known) return known;
    const body = Buffer.alloc(4 + padded(name.length));
    body.writeUInt16LE(name.length, 0);
    body.write(name, 4, 'latin1');
    const atom = this.ask(Opcode.internAtom, 0, body).then((reply) => reply.readUInt32LE(8));
    this.atoms.set(name, atom);
    return atom;
  }

  async children(window: number): Promise<number[]> {
    const reply = await this.ask(Opcode.queryTree, 0, words(window));
    return Array.from({ length: reply.readUInt16LE(16) }, (_, index) => reply.readUInt32LE(32 + index * 4));
  }

  /** The property's bytes; empty when the window has none of that name. */
  async property(window: number, name: string): Promise<Buffer> {
    const reply = await this.ask(
      Opcode.getProperty,
      0,
      words(window, await this.atom(name), ANY_TYPE, 0, 1024),
    );
    return reply.subarray(32, 32 + (reply.readUInt32LE(16) * reply.readUInt8(1)) / 8);
  }

  /** Tells each time anybody has set that property. One for each connection. */
  async watchProperty(window: number, name: string, listener: () => void): Promise<void> {
    const wanted = await this.atom(name);
    this.onProperty = (atom) => atom === wanted && listener();
    this.request(Opcode.changeAttributes, 0, words(window, EVENT_MASK, PROPERTY_CHANGES));
  }

  /** Asks the window manager to give a window that shows one more state. */
  async addState(window: number, state: string): Promise<void> {
    const [type, wanted] = [await this.atom('_NET_WM_STATE'), await this.atom(state)];
    // In words of 32 bits: add, the state, no second one, asked by a program.
    const message = words(CLIENT_MESSAGE | (32 << 8), window, type, 1, wanted, 0, 1, 0);
    this.request(Opcode.sendEvent, 0, Buffer.concat([words(this.root, FOR_THE_MANAGER), message]));
    await this.ask(Opcode.queryTree, 0, words(window));
  }

  async setProperty(window: number, name: string, type: string, values: readonly number[]): Promise<void> {
    const head = words(window, await this.atom(name), await this.atom(type), 32, values.length);
    this.request(
      Opcode.changeProperty,
      0,
      Buffer.concat([head, Buffer.from(Uint32Array.from(values).buffer)]),
    );
    // A request with an answer, so that a refusal of this one is noticed here.
    await this.ask(Opcode.queryTree, 0, words(window));
  }
}

function words(...values: number[]): Buffer {
  const body = Buffer.alloc(values.length * 4);
  for (const [index, value] of values.entries()) body.writeUInt32LE(value >>> 0, index * 4);
  return body;
}

function rootWindow(setup: Buffer, screen: number): number {
  const vendor = setup.readUInt16LE(24);
  let offset = 40 + padded(vendor) + setup.readUInt8(29) * 8;
  for (let skipped = 0; skipped < screen; skipped++) {
    // Past a screen's depths, each with its own list of visuals.
    let depths = setup.readUInt8(offset + 39);
    offset += 40;
    while (depths-- > 0) offset += 8 + setup.readUInt16LE(offset + 2) * 24;
  }
  return setup.readUInt32LE(offset);
}

/** The cookie that lets this user's programs onto the display; displays without one need none. */
function authority(env: NodeJS.ProcessEnv, display: string): [name: Buffer, cookie: Buffer] {
  const none: [Buffer, Buffer] = [Buffer.alloc(0), Buffer.alloc(0)];
  let file: Buffer;
  try {
    file = readFileSync(env.XAUTHORITY || join(homedir(), '.Xauthority'));
  } catch {
    return none;
  }
  let offset = 0;
  const field = () => {
    const length = file.readUInt16BE(offset);
    const value = file.subarray(offset + 2, offset + 2 + length);
    offset += 2 + length;
    return value;
  };
  while (offset + 2 < file.length) {
    offset += 2;
    const [address, number, name, cookie] = [field(), field(), field(), field()];
    const here = address.length === 0 || address.toString() === hostname();
    if (here && ['', display].includes(number.toString())) return [name, cookie];
  }
  return none;
}
