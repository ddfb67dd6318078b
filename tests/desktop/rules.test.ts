/*
 * Holds the window to its limits from two sides: what a program outside can get from the server
 * behind the page, and what the page itself can load, reach, open or ask for. Requests from
 * outside are written by hand through `raw`; the rest runs inside the page or through the browser
 * library. One desktop and one page serve all the tests, so changes to the page carry over from
 * one to the next. A proxy that only takes notes is set up before the desktop starts and listens
 * throughout.
 */
import { createSocket } from 'node:dgram';
import { type AddressInfo, connect, createServer } from 'node:net';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type OpenDesktop, openDesktop } from './open-desktop';

let open: OpenDesktop;
let host: string;
/** What has come in at the proxy that the user's settings name. */
const proxied: string[] = [];
/**
 * Keeps the first line of what each connection sends, such as 'CONNECT name:443 HTTP/1.1', and
 * never answers. The empty error listener matters: a socket error that nobody listens for would
 * end the test process.
 */
const proxy = createServer((socket) => {
  socket.on('error', () => undefined);
  socket.once('data', (data) => proxied.push(data.toString('latin1').split('\r\n')[0]!));
});

beforeAll(async () => {
  await new Promise<void>((done) => proxy.listen(0, '127.0.0.1', done));
  // This has to come after `listen`, which settles the port, and before the desktop, because a
  // browser takes over its environment when it is started.
  vi.stubEnv('all_proxy', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  // For the browser library.
  vi.stubEnv('no_proxy', '127.0.0.1');
  // The same script serves page and worker. In the page `self.document` exists and nothing
  // happens; in a worker it waits for an address and reports how three attempts went.
  open = await openDesktop({
    bridge: `bridgeHost.expose('client', { ask: (value) => bridgeHost.invoke('ask', value) });`,
    script: `if (!self.document) onmessage = async ({ data }) => postMessage(await Promise.all([
      fetch(data, { mode: 'no-cors' }),
      import('data:text/javascript,'),
      WebAssembly.compile(new Uint8Array([0, 97, 115, 109, 1, 0, 0, 0])),
    ].map((work) => work.then(() => 'done', () => 'refused'))));`,
  });
  open.desktop.channels.handle('ask', async (value) => value);
  host = new URL(open.page.url()).host;
});
afterAll(async () => {
  await open.stop();
  proxy.close();
  vi.unstubAllEnvs();
});

/** What comes back, to the byte, for a request as somebody outside would write it. */
function raw(path: string, headers: Record<string, string> = {}): Promise<string> {
  // The caller's headers are spread last and so replace the defaults. 'connection: close' makes
  // the server end the connection after its answer, which is what the promise waits for.
  const lines = Object.entries({ host, connection: 'close', ...headers }).map(
    ([name, value]) => `${name}: ${value}`,
  );
  return new Promise((done) => {
    let answer = '';
    // A plain socket sends the path as it is written, while fetch would resolve '/../' before
    // sending and would not let the Host header be set.
    const socket = connect(Number(host.split(':')[1]), '127.0.0.1', () =>
      socket.write([`GET ${path} HTTP/1.1`, ...lines, '', ''].join('\r\n')),
    );
    socket.setEncoding('latin1');
    socket.on('data', (text) => {
      answer += text;
    });
    socket.on('error', () => undefined);
    // An error is followed by 'close' too, so the promise always ends with whatever had come by
    // then; an empty text means that not a byte was sent.
    socket.on('close', () => done(answer));
  });
}

/**
 * 'HTTP/1.1 404 Not Found' gives 404. An empty answer gives NaN, which equals no status.
 */
const status = (answer: string) => Number(answer.split(' ')[1]);

it('serves the page to its own window only', async () => {
  expect(status(await raw('/index.html'))).toBe(200);
  // The address and port are right and only the name is foreign, as when somebody's domain points
  // to this computer.
  expect(await raw('/index.html', { host: `corvel.example:${host.split(':')[1]}` })).toBe('');
  expect(await raw('/page.js', { origin: 'https://corvel.example' })).toBe('');
});

// bridge.js really lies one folder above the served one, so a path that got out would find it.
// '/%69ndex.html' is an encoded '/index.html': it must fail too, since only the plain spelling is
// served.
it.each([
  '/../bridge.js',
  '/..%2fbridge.js',
  '/%2e%2e/bridge.js',
  '/.%2e/bridge.js',
  '//etc/passwd',
  '/etc/passwd',
  '/..\\bridge.js',
  '/%69ndex.html',
  '/',
  'http://127.0.0.1/../bridge.js',
])('finds nothing at %s', async (path) => {
  expect(status(await raw(path))).toBe(404);
});

it.each<[string, Record<string, string>]>([
  ['another origin', { origin: 'https://corvel.example', 'sec-websocket-protocol': 'corvel, 00' }],
  ['no origin', { 'sec-websocket-protocol': 'corvel, 00' }],
  ['no secret', { 'sec-websocket-protocol': 'corvel' }],
  ['a guessed secret', { 'sec-websocket-protocol': `corvel, ${'0'.repeat(64)}` }],
])('answers a socket with %s by not a single byte', async (_case, headers) => {
  // A complete upgrade request, so that a refusal cannot be put down to a missing handshake
  // header.
  const upgrade = {
    connection: 'Upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
  };
  expect(await raw('/', { origin: `http://${host}`, ...upgrade, ...headers })).toBe('');
});

it('gives frames and other documents no bridge', async () => {
  const seen = await open.page.evaluate(async () => {
    const found: string[] = [];
    for (const [name, value] of [
      ['srcdoc', '<p>'],
      ['src', 'about:blank'],
      ['src', '/index.html'],
    ] as const) {
      const frame = document.createElement('iframe');
      frame.setAttribute(name, value);
      const loaded = new Promise((done) => frame.addEventListener('load', done));
      document.body.append(frame);
      // A frame that is blocked might never report a load, so half a second is the limit.
      await Promise.race([loaded, new Promise((done) => setTimeout(done, 500))]);
      try {
        // Reading from a window of another origin throws. The two empty frames can be read and
        // have no `client`; the one with '/index.html' cannot be read at all, although the address
        // is the page's own.
        found.push(typeof Reflect.get(frame.contentWindow ?? {}, 'client'));
      } catch {
        found.push('closed to the page');
      }
      frame.remove();
    }
    return found;
  });
  expect(seen).toEqual(['undefined', 'undefined', 'closed to the page']);
});

it.each([
  ['an address', "location.href = 'https://example.com/'"],
  ['an empty page', "location.href = 'about:blank'"],
  ['a file of its own folder', "location.href = '/page.js'"],
  [
    'a document made on the spot',
    "location.href = URL.createObjectURL(new Blob(['<p>'], { type: 'text/html' }))",
  ],
  ['a link', "Object.assign(document.createElement('a'), { href: 'https://example.com/' }).click()"],
  ['a new window', "open('https://example.com/')"],
  ['a new empty window', 'open()'],
  [
    'a link to a new window',
    "Object.assign(document.createElement('a'), { href: '/index.html', target: '_blank' }).click()",
  ],
])('stays where it is, and alone, after %s', async (_case, script) => {
  const before = open.page.url();
  // The mark disappears with its document. It therefore shows a reload of the same address too,
  // which the comparison of addresses would miss.
  await open.page.evaluate('window.untouched = true');
  // A script may throw or lose its page while it runs; the checks below decide, not this call.
  await open.page.evaluate(`{ ${script} }`).catch(() => undefined);
  await new Promise((done) => setTimeout(done, 300));
  expect(await open.page.evaluate('window.untouched')).toBe(true);
  expect(open.page.url()).toBe(before);
  expect(open.page.context().pages()).toHaveLength(1);
  expect(await open.page.evaluate('client.ask(7)')).toBe(7);
});

it('lets nothing in but what its own folder serves', async () => {
  const refused = await open.page.evaluate(async () => {
    const violations: string[] = [];
    // Each attempt breaks a different rule: the fetch connect-src, the image img-src, the inline
    // script script-src-elem and the style attribute style-src-attr.
    document.addEventListener('securitypolicyviolation', (event) =>
      violations.push(event.effectiveDirective),
    );
    document.body.insertAdjacentHTML('beforeend', '<img src="http://127.0.0.2/x.png"><p style="color: red">');
    document.body.append(Object.assign(document.createElement('script'), { textContent: 'window.evil = 1' }));
    await fetch('http://127.0.0.2/').catch(() => undefined);
    // These two have no catch, so the test fails if the policy stops either of them.
    await (await fetch('data:text/plain,allowed')).text();
    await (await fetch('/page.js')).text();
    return violations;
  });
  // Sorted, so that the order in which the events arrive does not matter.
  expect(refused.sort()).toEqual(['connect-src', 'img-src', 'script-src-elem', 'style-src-attr']);
});

it('lets a worker compute, but neither send anything away nor take a script from elsewhere', async () => {
  // The debug port does serve the address that is passed in, so a refused fetch is not just a
  // server that is missing. The three outcomes stand for the fetch, the import and the WebAssembly
  // compilation, in that order.
  const outcomes = await open.page.evaluate((elsewhere) => {
    const worker = new Worker('/page.js');
    worker.postMessage(elsewhere);
    return new Promise((done) => worker.addEventListener('message', ({ data }) => done(data)));
  }, `${open.endpoint}/json/version`);
  expect(outcomes).toEqual(['refused', 'refused', 'done']);
});

it('reaches nobody but the client itself, even without a content policy', async () => {
  const { port } = new URL(open.endpoint);
  const others = [
    `127.0.0.1:${port}`,
    `127.0.0.2:${port}`,
    `localhost:${port}`,
    '192.0.2.1',
    'corvel.example',
  ];
  const cdp = await open.page.context().newCDPSession(open.page);
  // The switch takes effect for documents loaded afterwards, hence the reload.
  const setPolicy = async (enabled: boolean) => {
    await cdp.send('Page.setBypassCSP', { enabled: !enabled });
    await open.page.reload();
  };
  await setPolicy(false);
  // With 'no-cors' any response counts as reached, even one that the page may not read. The page's
  // own host comes first and proves that the fetch works as such.
  const outcomes = await open.page.evaluate(
    (hosts) =>
      Promise.all(
        hosts.map((host) =>
          fetch(`http://${host}/page.js`, { mode: 'no-cors' }).then(
            () => 'reached',
            () => 'refused',
          ),
        ),
      ),
    [host, ...others],
  );
  // The policy returns before the expectation, so that a failure here does not leave the later
  // tests without it.
  await setPolicy(true);
  expect(outcomes).toEqual(['reached', ...others.map(() => 'refused')]);
});

it('lets the page open no direct connection, and the browser none through the user’s proxy', async () => {
  // Direct connections are noted here and those through the proxy in `proxied`, which has been
  // filling since the start of the file.
  const heard: string[] = [];
  const udp = createSocket('udp4').on('message', () => heard.push('udp'));
  const tcp = createServer((socket) => {
    heard.push('tcp');
    socket.destroy();
  });
  await new Promise<void>((done) => udp.bind(0, done));
  await new Promise<void>((done) => tcp.listen(0, '0.0.0.0', done));
  // The first two servers are the sockets above, bound to all addresses and so reachable at
  // 127.0.0.2. The third is not on this computer and could only show up at the proxy.
  const servers = [
    `stun:127.0.0.2:${udp.address().port}`,
    `turn:127.0.0.2:${(tcp.address() as AddressInfo).port}?transport=tcp`,
    'turn:192.0.2.1:3478?transport=tcp',
  ];
  await open.page.evaluate(async (urls) => {
    const peer = new RTCPeerConnection({ iceServers: [{ urls, username: 'secret', credential: 'secret' }] });
    // Without a channel or a track there would be nothing to look for a connection for, and the
    // servers would never be tried.
    peer.createDataChannel('out');
    await peer.setLocalDescription();
    // Gives up after 60 rounds of 50 ms, since gathering may not complete when servers cannot be
    // reached.
    for (let waited = 0; waited < 3000 && peer.iceGatheringState !== 'complete'; waited += 50) {
      await new Promise((done) => setTimeout(done, 50));
    }
    peer.close();
  }, servers);
  udp.close();
  tcp.close();
  expect([...heard, ...proxied]).toEqual([]);
});

it('lets the page not even ask for camera, microphone or place', async () => {
  const allowed = await open.page.evaluate(
    `['camera', 'microphone', 'geolocation', 'clipboard-write'].filter((name) => document.featurePolicy.allowsFeature(name))`,
  );
  // The one name that remains shows that the question to the browser works and does not simply
  // deny everything.
  expect(allowed).toEqual(['clipboard-write']);
});

it('feels the title bar through a backdrop, but not through what stands on it', async () => {
  await open.page.evaluate(() => {
    // From bottom to top: a title bar 40 pixels high, a backdrop over everything, and a box from
    // 300 to 500 pixels across that must not drag. The point at 400 lies on the box, the one at
    // 100 only on the backdrop above the bar.
    for (const style of [
      'inset: 0 0 auto; height: 40px; app-region: drag',
      'inset: 0',
      'top: 0; left: 300px; width: 200px; height: 200px; app-region: no-drag',
    ]) {
      const layer = document.body.appendChild(
        Object.assign(document.createElement('div'), { className: 'layer' }),
      );
      layer.style.cssText = `position: fixed; ${style}`;
    }
  });
  const changes: string[] = [];
  const ends = (['maximize', 'unmaximize'] as const).map((event) =>
    open.window.on(event, () => changes.push(event)),
  );
  await expect.poll(() => open.window.isMaximized()).toBe(true);
  // Drops what was noted while the window was becoming maximized. If both double clicks counted,
  // 'maximize' would follow 'unmaximize'.
  changes.length = 0;
  // Each of them that counts turns the window's state round: only one may.
  for (const [x, y] of [
    [400, 20],
    [100, 20],
  ] as const)
    await open.page.mouse.dblclick(x, y);
  await expect.poll(() => changes).toEqual(['unmaximize']);
  for (const end of ends) end();
  await open.page.evaluate("for (const layer of document.querySelectorAll('.layer')) layer.remove()");
});

it.each<[string, boolean, string[]]>([
  [
    'refuses what the browser would do by itself',
    true,
    [
      'Control+n',
      'Control+t',
      'Control+w',
      'Control+p',
      'Control+Shift+c',
      'Control+Shift+Delete',
      'Control+Tab',
      'Alt+ArrowLeft',
      'Shift+Escape',
      'F1',
      'F5',
      'F12',
    ],
  ],
  [
    'leaves typing and editing alone',
    false,
    [
      'a',
      'Tab',
      'Enter',
      'Escape',
      'Shift+ArrowLeft',
      'Control+a',
      'Control+c',
      'Control+v',
      'Control+z',
      'Control+Shift+z',
      'Control+ArrowLeft',
      'Control+Backspace',
    ],
  ],
])('%s', async (_case, refused, keys) => {
  const outcomes = await open.page.evaluate(
    (pressed) =>
      pressed.map((keys) => {
        // 'Control+Shift+c' leaves 'c' as the key, with Control and Shift true and Alt false.
        const parts = keys.split('+');
        const key = parts.pop() ?? '';
        const [ctrlKey, shiftKey, altKey] = ['Control', 'Shift', 'Alt'].map((name) => parts.includes(name));
        const event = new KeyboardEvent('keydown', {
          key,
          ctrlKey,
          shiftKey,
          altKey,
          bubbles: true,
          cancelable: true,
        });
        // `dispatchEvent` returns false once a listener has prevented the default, so true means
        // refused. A made-up event sets off no browser command, which is why even 'Control+w' can
        // be tried.
        return !document.body.dispatchEvent(event);
      }),
    keys,
  );
  expect(outcomes).toEqual(keys.map(() => refused));
});

it.each([
  ['<button>press</button>', ''],
  ['<input value="typed">', 'typed'],
  ['<div role="document" tabindex="0">shown</div>', 'shown'],
])('with the focus on %s, selects as "all" %j', async (html, selected) => {
  await open.page.evaluate((html) => {
    // The heading is the trap: selecting the whole page would bring 'Title' into the result.
    document.body.innerHTML = `<h1>Title</h1>${html}`;
    (document.body.lastElementChild as HTMLElement).focus();
  }, html);
  await open.page.keyboard.press('Control+a');
  expect(await open.page.evaluate(() => String(getSelection()))).toBe(selected);
});

it('asks before it closes a page that nobody has touched', async () => {
  // The window and the browser library each hear of a load in their own time.
  const nextLoad = () =>
    Promise.all([
      new Promise<void>((done) => open.window.on('loaded', done)),
      open.page.waitForEvent('load'),
    ]);
  // `nextLoad` comes first so that its listeners are there before the reload starts. The fresh
  // document has had no click or key, the state in which browsers tend to skip a page's own
  // closing question.
  await Promise.all([nextLoad(), open.page.reload()]);
  let asked = 0;
  const refusal = open.window.onClose((event) => {
    asked++;
    event.cancel();
  });
  // The page may load itself anew without a question; closing is another matter.
  const loaded = nextLoad();
  // The timer lets this call return before the reload takes its page away.
  await open.page.evaluate('setTimeout(() => location.reload())');
  await loaded;
  expect([await open.page.evaluate('client.ask(7)'), asked]).toEqual([7, 0]);

  const cdp = await open.page.context().newCDPSession(open.page);
  await cdp.send('Page.close');
  await expect.poll(() => asked).toBe(1);
  expect(await open.page.evaluate('client.ask(8)')).toBe(8);
  expect(open.window.isDestroyed()).toBe(false);
  // Takes the refusing listener away, so that it cancels no later close.
  refusal();
});
