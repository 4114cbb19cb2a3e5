import { once } from 'node:events';
import { existsSync, globSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { browserWith } from '#test/support/host/browser-with.ts';
import { type HeadlessShell, headlessShell } from '#test/support/host/headless-shell.ts';
import type { KeyInput, SchemeAnswer, ShellPage, WindowOptions } from '../desktop-shell.ts';
import type { BrowserWindow } from './browser-window.ts';

const page = `<!doctype html><title>Pages</title><body></body><script type="module" src="/page.js"></script>`;
const script = `
  window.received = [];
  kivoRarezaz.on('news', news => received.push(news));
  window.addEventListener('message', event => received.push(event.data));
  window.ready = true;
`;
/** Reports to its parent what a frame can see of the bridge. */
const spy = `<script>
  const look = find => { try { return typeof find() } catch { return 'refused' } };
  parent.postMessage([
    look(() => kivoRarezaz), look(() => parent.kivoRarezaz), look(() => top.kivoRarezaz),
    Object.getOwnPropertyNames(window).filter(name => /^_[0-9a-f]{24}$/.test(name)).length,
  ], '*');
</script>`;
/** Reports to its parent what the browser lets a frame do. It is given the URL of a local service. */
const nosy = `<script type="module">
  const state = async name => (await navigator.permissions.query({ name })).state;
  const outcome = promise => promise.then(() => 'allowed', error => error.name);
  parent.postMessage([
    await Notification.requestPermission(), await state('notifications'), await state('loopback-network'),
    await outcome(fetch(location.search.slice(1))), await outcome(navigator.clipboard.readText()),
  ], '*');
</script>`;
/** A click at its top left opens one URL through a link and one through `window.open`. */
const leaving = `<body style="margin:0" onclick="window.open('https://example.org/script')">
  <a href="https://example.org/link" target="_blank" style="display:block;height:99px">out</a>`;

let host: HeadlessShell;
let web: Server;
let site: string;
/** The user's home folder. */
let home: string;
beforeAll(async () => {
  web = createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    if (request.url === '/file') response.setHeader('content-disposition', 'attachment');
    response.end(request.url === '/spy' ? spy : request.url?.startsWith('/nosy') ? nosy : leaving);
  }).listen(0, '127.0.0.1');
  await new Promise(done => web.once('listening', done));
  site = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;

  home = mkdtempSync(join(tmpdir(), 'browser-shell-'));
  vi.stubEnv('HOME', home);
  // A desktop may be set to a locale that isn't installed.
  vi.stubEnv('LC_ALL', 'de_XX.UTF-8');
  // Otherwise the site itself would count as a local service.
  const browser = browserWith(`--ip-address-space-overrides=${new URL(site).host}=public`, home);
  const pages = { 'index.html': page, 'page.js': script, 'spy.html': spy, 'worker.js': 'postMessage(1)' };
  host = headlessShell(pages, { browser });
  host.shell.registerScheme('kivo-asset');
  await host.shell.whenReady();
  host.shell.handleScheme('kivo-asset', ({ url }) => answers.get(new URL(url).pathname) ?? { status: 404 });
});
afterAll(async () => {
  web.close();
  await host.close();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});
const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
/** Responses of the custom scheme. */
const answers = new Map<string, SchemeAnswer>([
  ['/x/page.html', { status: 200, headers: { 'Content-Type': 'text/html' }, body: spy }],
  ['/x/a.svg', { status: 200, headers: { 'Content-Type': 'image/svg+xml' }, body: svg }],
]);

async function open(options: Partial<WindowOptions> = {}): Promise<BrowserWindow> {
  const window = host.shell.createWindow({ title: 'A <b> & c', width: 600, height: 400, ...options });
  await vi.waitFor(async () => expect(await window.page.executeScript('window.ready')).toBe(true));
  return window;
}
const run = (window: BrowserWindow, text: string) => window.page.executeScript(`(async () => { ${text} })()`);

test('a window shows its route under its title', async () => {
  const window = await open({ query: { standalone: '1' }, route: '/app/x%20y' });
  expect(await run(window, 'return [location.href, document.title, kivoRarezaz.isStandalone()]')).toEqual([
    'https://kivo-rarezaz/?standalone=1#/app/x%20y',
    'A <b> & c',
    true,
  ]);
  expect(window.bounds).toMatchObject({ width: 600, height: 400 });
  expect(window.title).toBe('A <b> & c');
  await run(window, `document.title = 'Other'`);
  await vi.waitFor(() => expect(window.title).toBe('Other'));
  await run(window, `document.title = ' '`);
  expect(await run(window, 'return document.title')).toBe('Other');
  expect(await run(await open({ title: ' ' }), 'return document.title')).toBe('Test Host');
});

describe('calls', () => {
  test('carry plain data, byte arrays and long texts both ways', async () => {
    let received: unknown;
    host.shell.handle('echo', (_sender, request) => {
      received = request;
      return { again: request, buffer: Buffer.from('abc') };
    });
    const window = await open();
    const result = await run(
      window,
      `const text = 'a😀"'.repeat(100_000);
       const bytes = new Uint8Array(300_000).map((_, i) => i);
       const { again, buffer } = await kivoRarezaz.invoke('echo', { text, list: [{ bytes }, null, 1.5, true] });
       const same = again.list[0].bytes;
       return [again.text === text, same instanceof Uint8Array && same.every((byte, i) => byte === i % 256),
         same.length, again.list.slice(1), [...buffer], await kivoRarezaz.invoke('echo').then(r => 'again' in r)];`,
    );
    expect(result).toEqual([true, true, 300_000, [null, 1.5, true], [97, 98, 99], false]);
    expect(received).toBeUndefined();
  });

  test('that fail reject with the message and the field "ipc"', async () => {
    host.shell.handle('fail', () => {
      throw Object.assign(new Error('no such app'), { ipc: { status: 404 }, secret: 1 });
    });
    const window = await open();
    const failure = (channel: string) =>
      run(
        window,
        `return kivoRarezaz.invoke('${channel}').catch(e => [e instanceof Error, e.message, e.ipc, e.secret])`,
      );
    expect(await failure('fail')).toEqual([true, 'no such app', { status: 404 }, null]);
    expect(await failure('nowhere')).toEqual([true, 'The host has no channel "nowhere"', null, null]);
  });

  test('are answered before the events that follow them', async () => {
    host.shell.handle('start', async (sender: ShellPage) => {
      queueMicrotask(() => sender.send('news', 'event'));
      return 'x'.repeat(1_000_000);
    });
    const window = await open();
    const order = `const order = []; const received = new Promise(done => kivoRarezaz.on('news', done));
      await Promise.all([kivoRarezaz.invoke('start').then(() => order.push('reply')), received.then(event => order.push(event))]);
      return order`;
    expect(await run(window, order)).toEqual(['reply', 'event']);
  });

  test('can be held back until the page has taken most of what was sent, or has closed', async () => {
    const window = await open();
    const sendMuch = async () => {
      for (let i = 0; i < 20; i++) window.page.send('news', 'x'.repeat(1_000_000));
      await nextTurn();
      await window.page.hasCaughtUp();
    };
    await sendMuch();
    expect(await run(window, 'return received.length')).toBeGreaterThan(10);
    const sending = sendMuch();
    window.close();
    await sending;
  });
});

describe('embedded frames never reach the bridge', () => {
  const written = JSON.stringify(spy).replaceAll('</', '<\\/');
  /** How each frame is set up, and whether its scripts run at all. */
  const frames: Record<string, [given: () => string, runs: boolean]> = {
    'a document of the own origin': [() => `frame.src = '/spy.html'`, false],
    'the page itself': [() => `frame.src = '/'`, false],
    'a document written into the frame': [() => `frame.srcdoc = ${written}`, false],
    'a sandboxed document written into the frame': [
      () => `frame.sandbox = 'allow-scripts'; frame.srcdoc = ${written}`,
      false,
    ],
    'a javascript: URL': [() => `frame.src = 'javascript:' + ${written}`, false],
    'a blob of the page': [
      () => `frame.src = URL.createObjectURL(new Blob([${written}], { type: 'text/html' }))`,
      false,
    ],
    'a file of an app': [() => `frame.src = 'kivo-asset://app/x/page.html'`, false],
    'a file of an app at the own origin': [() => `frame.src = '/~kivo-asset/app/x/page.html'`, false],
    'a foreign page': [() => `frame.src = '${site}/spy'`, true],
    'a sandboxed foreign page': [() => `frame.sandbox = 'allow-scripts'; frame.src = '${site}/spy'`, true],
  };

  test.each(Object.entries(frames))('%s', async (_name, [given, runs]) => {
    const window = await open();
    const received = await run(
      window,
      `const frame = document.createElement('iframe'); ${given()}; document.body.append(frame);
       for (let i = 0; i < ${runs ? 600 : 6} && !received.length; i++) await new Promise(done => setTimeout(done, 50));
       return received`,
    );
    expect(received).toEqual(runs ? [['refused', 'refused', 'refused', 0]] : []);
  });
});

test('an embedded site gets nothing that was granted to the page, whose notifications the desktop shows', async () => {
  const asked = vi.fn((_request, response) => response.end());
  const service = createServer(asked).listen(0, '127.0.0.1');
  await once(service, 'listening');
  const show = vi.fn();
  Object.assign(host.shell, { notifications: { show } });
  const window = await open();
  const { port } = service.address() as AddressInfo;
  const allowed = await run(
    window,
    `const frame = document.createElement('iframe');
     frame.src = '${site}/nosy?http://127.0.0.1:${port}';
     const answered = new Promise(resolve => addEventListener('message', event => resolve(event.data)));
     document.body.append(frame);
     new Notification('Ready', { body: 'Look', tag: 'a' });
     return [Notification.permission, ...(await answered)]`,
  );
  expect(allowed).toEqual(['granted', 'denied', 'denied', 'denied', 'TypeError', 'NotAllowedError']);
  expect(asked).not.toHaveBeenCalled();
  expect(show.mock.calls).toEqual([[{ title: 'Ready', body: 'Look', tag: 'a', onClick: expect.any(Function) }]]);
  service.close();
});

test('pages display and fetch custom-scheme URLs, including ranges', async () => {
  const window = await open();
  const result = await run(
    window,
    `const image = new Image(); image.src = 'kivo-asset://app/x/a.svg'; await image.decode();
     const whole = await fetch('kivo-asset://app/x/a.svg');
     const part = await fetch(new Request('kivo-asset://app/x/a.svg', { headers: { range: 'bytes=1-3' } }));
     return [image.width, whole.status, await whole.text(), part.status, await part.text(), part.headers.get('content-range')]`,
  );
  expect(result).toEqual([30, 200, svg, 206, 'svg', `bytes 1-3/${svg.length}`]);
});

test.each(['/~kivo-asset/', 'kivo-asset://'])('no file at %s runs as a script or a style of the page', async prefix => {
  for (const [name, type, body] of [
    ['x.js', 'text/javascript', 'globalThis.ran = true; globalThis.postMessage?.(1)'],
    ['x.css', 'text/css', 'body { color: red }'],
  ] as const) {
    const headers = { 'Content-Type': type, 'Cache-Control': 'max-age=3600' };
    answers.set(`/x/${name}`, { status: 200, headers, body });
  }
  const window = await open();
  const result = await run(
    window,
    `const url = '${prefix}app/x/x';
     const outcome = (element, members) => new Promise(done => {
       Object.assign(element, members, { onload: () => done('loaded'), onerror: () => done('refused') });
       if (element instanceof Element) document.head.append(element);
       else element.onmessage = () => done('loaded');
     });
     const create = name => document.createElement(name);
     const fetched = await fetch(url + '.js');
     return [
       fetched.status,
       await outcome(create('script'), { src: url + '.js' }),
       await outcome(create('script'), { type: 'module', src: url + '.js' }),
       await import(url + '.js').then(() => 'loaded', () => 'refused'),
       await outcome(create('link'), { rel: 'stylesheet', href: url + '.css' }),
       ...(url[0] === '/' ? [await outcome(new Worker(url + '.js'))] : []),
       typeof ran,
     ]`,
  );
  expect(result).toEqual([200, ...Array(prefix.startsWith('/') ? 5 : 4).fill('refused'), 'undefined']);
});

test('pages play and seek long media, and an oversized response fails without crashing the browser', async () => {
  const seconds = 60;
  // 16-bit stereo at 44.1 kHz.
  const rate = 176_400;
  const sound = Buffer.alloc(44 + seconds * rate);
  sound.write('RIFF\0\0\0\0WAVEfmt \x10\0\0\0\x01\0\x02\0\x44\xac\0\0\x10\xb1\x02\0\x04\0\x10\0data', 'latin1');
  sound.writeUInt32LE(seconds * rate, 40);
  answers.set('/x/sound.wav', { status: 200, headers: { 'Content-Type': 'audio/wav' }, body: sound });
  answers.set('/x/huge', { status: 200, body: Buffer.alloc(80_000_000) });
  const window = await open();
  const result = await run(
    window,
    `const sound = document.createElement('audio'); sound.src = 'kivo-asset://app/x/sound.wav';
     const happens = event => new Promise((done, fail) => { sound['on' + event] = done; sound.onerror = fail });
     await happens('canplay'); sound.currentTime = 59; await happens('seeked');
     const huge = await fetch('kivo-asset://app/x/huge').catch(error => error.name);
     return [sound.duration, sound.currentTime, huge]`,
  );
  expect(result).toEqual([seconds, 59, 'TypeError']);
});

describe('a window', () => {
  test('stays on the host page and reports external URLs', async () => {
    const links: string[] = [];
    const mayNavigate = (url: string) => !url.includes('no');
    const window = await open({ onLink: url => links.push(url), mayNavigate });
    const attempts = [
      [`location.href = '/~kivo-asset/app/x/page.html'`],
      [`location.href = '${site}/away'`, `${site}/away`],
      [`open('https://example.org/opened')`, 'https://example.org/opened'],
      [
        `document.body.innerHTML = '<a href="mailto:a@example.org">x</a>'; document.querySelector('a').click()`,
        'mailto:a@example.org',
      ],
      [`document.body.innerHTML = '<a href="/?other" target="_blank">x</a>'; document.querySelector('a').click()`],
      [
        `document.body.innerHTML = '<form action="${site}/form"></form>'; document.querySelector('form').submit()`,
        `${site}/form?`,
      ],
      [`location.href = '/?no'`],
    ] as const;
    for (const [attempt, ...received] of attempts) {
      await run(window, attempt);
      // There is no event for "nothing happened".
      if (received.length === 0) await new Promise(done => setTimeout(done, 100));
      await vi.waitFor(() => expect(links).toEqual(received));
      links.length = 0;
    }
    expect(await run(window, 'return location.href')).toBe('https://kivo-rarezaz/');
    await run(window, `location.href = '/?yes'`);
    await vi.waitFor(async () => expect(await run(window, 'return [location.search, ready]')).toEqual(['?yes', true]));
  });

  test('identifies each document, also one that the browser has kept', async () => {
    const window = await open();
    const idAfter = async (script: string) => {
      const loaded = new Promise<void>(resolve => window.on('loaded', resolve));
      await Promise.all([loaded, run(window, script)]);
      return window.page.documentId;
    };
    const first = window.page.documentId;
    await run(window, `document.open(); document.write('rewritten'); document.close(); window.isKept = true`);
    expect(window.page.documentId).toBe(first);
    expect(await idAfter(`location.href = '/?another'`)).not.toBe(first);
    await run(window, 'history.back()').catch(() => {});
    await vi.waitFor(async () => expect(await run(window, 'return location.search')).toBe(''));
    expect(window.page.documentId === first).toBe((await run(window, 'return isKept')) === true);
  });

  test('lets no embedded page open a window', async () => {
    const links: string[] = [];
    const window = await open({ onLink: url => links.push(url) });
    await run(
      window,
      `const frame = document.createElement('iframe'); frame.src = '${site}/'; document.body.append(frame);
       await new Promise(done => { frame.onload = done })`,
    );
    const session = await window.session;
    const click = { x: 40, y: 40, button: 'left', clickCount: 1 };
    await vi.waitFor(async () => {
      // Chromium routes clicks to a frame only after it has been painted.
      await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...click });
      await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...click });
      expect(new Set(links)).toEqual(new Set(['https://example.org/link', 'https://example.org/script']));
    });
    await vi.waitFor(async () => {
      const { targetInfos } = await session.send<{ targetInfos: { type: string }[] }>('Target.getTargets');
      expect(targetInfos.filter(({ type }) => type === 'page')).toHaveLength(host.shell.allWindows.length);
    });
  });

  test('ignores downloads and load events of embedded pages', async () => {
    const window = await open();
    const loads = vi.fn();
    window.on('loaded', loads);
    await run(
      window,
      `const frame = document.createElement('iframe'); frame.src = '${site}/'; document.body.append(frame);
       await new Promise(done => { frame.onload = done }); frame.src = '${site}/file';
       await new Promise(done => setTimeout(done, 500))`,
    );
    expect(loads).not.toHaveBeenCalled();
    expect(existsSync(join(home, 'Downloads'))).toBe(false);
  });

  test('shows its background colour until the page paints', async () => {
    const window = await open({ backgroundColor: '#ff8000' });
    const session = await window.session;
    const { data } = await session.send<{ data: string }>('Page.captureScreenshot');
    const pixels = await sharp(Buffer.from(data, 'base64')).raw().toBuffer();
    expect([...pixels.subarray(0, 3)]).toEqual([0xff, 0x80, 0x00]);
  });

  test('gives captured keys to the host and all others to the page', async () => {
    const window = await open();
    const pressed: KeyInput[] = [];
    const plain = { control: false, meta: false, shift: false, alt: false };
    window.captureKeys([{ ...plain, key: 'k', control: true, shift: true }], input => pressed.push(input));
    await run(window, `addEventListener('keydown', event => received.push([event.key, event.defaultPrevented]))`);
    const session = await window.session;
    const press = (key: string, modifiers: number) =>
      session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, modifiers, windowsVirtualKeyCode: 75 });
    await press('K', 2 | 8);
    await press('k', 2);
    await press('ArrowLeft', 2);
    await vi.waitFor(async () => expect(await run(window, 'return received')).toHaveLength(2));
    expect(await run(window, 'return received.map(([key]) => key)')).toEqual(['k', 'ArrowLeft']);
    expect(pressed).toEqual([{ ...plain, type: 'keyDown', key: 'K', control: true, shift: true }]);
  });

  test("keeps the browser's commands from its page, but not the keys that open a menu or a list", async () => {
    const window = await open();
    await run(
      window,
      `document.body.innerHTML = '<button>Here</button>'; document.querySelector('button').focus();
       addEventListener('contextmenu', event => received.push(event.target.textContent));
       addEventListener('keydown', event => setTimeout(() => event.defaultPrevented || received.push(event.key)))`,
    );
    const session = await window.session;
    const [ALT, CONTROL, SHIFT] = [1, 2, 8];
    const blocked = [
      ['F1', 112],
      ['F5', 116],
      ['F5', 116, SHIFT],
      ['F4', 115, CONTROL],
      ['ArrowLeft', 37, ALT],
    ] as const;
    const allowed = [
      ['F10', 121, SHIFT],
      ['ContextMenu', 93],
      ['F4', 115],
      ['ArrowDown', 40, ALT],
    ] as const;
    for (const [key, windowsVirtualKeyCode, modifiers = 0] of [...blocked, ...allowed]) {
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, modifiers, windowsVirtualKeyCode });
      await run(window, 'await new Promise(done => setTimeout(done))');
    }
    // A key is recorded after its event, which may be before or after the menu's.
    const received = () => run(window, 'return received.toSorted()');
    await expect.poll(received).toEqual(['ArrowDown', 'ContextMenu', 'F10', 'F4', 'Here', 'Here']);
  });

  test('knows the local path of chosen and dropped files when the page handles them', async () => {
    const file = join(host.folder, 'häß lich.txt');
    writeFileSync(file, 'x');
    const window = await open();
    await run(
      window,
      `document.body.innerHTML = '<input type="file" style="position:fixed;inset:0">';
       const paths = files => [...files].map(kivoRarezaz.pathForFile);
       document.body.onchange = event => received.push(['chosen', ...paths(event.target.files)]);
       document.body.ondragover = event => event.preventDefault();
       document.body.ondrop = event => { event.preventDefault(); received.push(['dropped', ...paths(event.dataTransfer.files)]) };
       received.push(kivoRarezaz.pathForFile(new File([], 'made')))`,
    );
    const session = await window.session;
    const { result } = await session.send<{ result: { objectId: string } }>('Runtime.evaluate', {
      expression: 'document.querySelector("input")',
    });
    await session.send('DOM.setFileInputFiles', { files: [file], objectId: result.objectId });
    const data = { items: [], files: [file], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop']) {
      await session.send('Input.dispatchDragEvent', { type, x: 300, y: 200, data });
    }
    await vi.waitFor(async () =>
      expect(await run(window, 'return received')).toEqual(['', ['chosen', file], ['dropped', file]]),
    );
    expect(window.page.givenPaths).toEqual(new Set([file]));
    const reloaded = new Promise<void>(resolve => window.on('loaded', resolve));
    await run(window, 'setTimeout(() => location.reload())');
    await reloaded;
    expect(window.page.givenPaths).toEqual(new Set());
  });

  test('delivers the last calls of a busy page before it closes', async () => {
    const events: string[] = [];
    host.shell.handle('last', (_page, request) => void events.push((request as { event: string }).event));
    const window = await open();
    for (const event of ['closing', 'closed'] as const) window.on(event, () => events.push(event));
    await run(
      window,
      // Chromium waits for `beforeunload`, but gives `pagehide` half a second, which much data can take.
      `const send = (event, size = 3_000_000) => kivoRarezaz.invoke('last', { event, bytes: new Uint8Array(size) });
      addEventListener('beforeunload', () => send('beforeunload'));
      addEventListener('pagehide', () => send('pagehide', 1));
      setTimeout(() => {
        kivoRarezaz.invoke('last', { event: 'busy' });
        send('earlier');
        for (const end = Date.now() + 1500; Date.now() < end; );
      })`,
    );
    await vi.waitFor(() => expect(events).toContain('busy'));
    window.close();
    await vi.waitFor(() =>
      expect(events).toEqual(['busy', 'earlier', 'beforeunload', 'pagehide', 'closing', 'closed']),
    );
    expect(host.shell.allWindows).not.toContain(window);
    expect(window.isDestroyed).toBe(true);
    window.page.send('news', 'dropped');
  });

  test('closes even if its page hangs', async () => {
    const window = await open();
    await run(window, `addEventListener('beforeunload', () => {}); setTimeout(() => { for (;;); })`);
    window.close();
    await vi.waitFor(() => expect(window.isDestroyed).toBe(true));
  });

  test('reports a page crash and reloads', async () => {
    const ends: unknown[] = [];
    const stop = host.shell.on('page-process-ended', ({ page: ended, reason }) => ends.push([ended, reason]));
    const window = await open();
    const { send } = await window.session.then(session => ({ send: session.trySend.bind(session) }));
    void send('Page.crash');
    await vi.waitFor(() => expect(ends).toEqual([[window.page, 'crashed']]));
    await vi.waitFor(async () => expect(await run(window, 'return kivoRarezaz.isStandalone()')).toBe(false));
    stop();
  });

  test('drops replies meant for a crashed page', async () => {
    const late = Promise.withResolvers<string>();
    const asked = vi.fn();
    host.shell.handle('much', () => new Uint8Array(20_000_000));
    host.shell.handle('late', () => {
      asked();
      return late.promise;
    });
    host.shell.handle('next', async () => {
      late.resolve('of the page before');
      await new Promise(done => setTimeout(done, 100));
      return 'its own';
    });
    const window = await open();
    const session = await window.session;
    void session.trySend('Runtime.evaluate', {
      expression: `kivoRarezaz.invoke('late'); kivoRarezaz.invoke('much'); 1`,
    });
    await vi.waitFor(() => expect(asked).toHaveBeenCalled());
    const loadedAgain = new Promise<void>(done => window.on('loaded', done));
    void session.trySend('Page.crash');
    await loadedAgain;
    expect(await run(window, `return kivoRarezaz.invoke('next')`)).toBe('its own');
    const script = window.page.executeScript('new Promise(() => {})');
    window.close();
    await expect(script).rejects.toThrow('The page is gone');
  });
});

test('the clipboard holds what was written', async () => {
  await open();
  await host.shell.clipboard.writeText('grüße\n"x"');
  expect(await host.shell.clipboard.readText()).toBe('grüße\n"x"');
});

test('a dev server replaces the host origin in every check', async () => {
  const server = createServer((request, response) => {
    response.setHeader('content-type', request.url === '/page.js' ? 'text/javascript' : 'text/html');
    response.end(request.url === '/page.js' ? script : request.url === '/spy.html' ? spy : page);
  }).listen(0, '127.0.0.1');
  await new Promise(done => server.once('listening', done));
  const address = `http://localhost:${(server.address() as AddressInfo).port}`;
  const developer = headlessShell({}, { pages: { server: `${address}/` } });
  developer.shell.registerScheme('kivo-asset');
  await developer.shell.whenReady();
  developer.shell.handleScheme('kivo-asset', () => ({ status: 200, body: 'asset' }));
  const policy = { 'Content-Security-Policy': "script-src 'self'" };
  developer.shell.setResponseHeaders((url, headers) => (url.startsWith(address) ? { ...headers, ...policy } : headers));
  const links: string[] = [];
  const options = { title: 'x', width: 300, height: 200, route: '/a', onLink: (url: string) => void links.push(url) };
  const window = developer.shell.createWindow(options);
  const found = await run(
    window,
    `const frame = document.createElement('iframe'); frame.src = '/spy.html'; document.body.append(frame);
     await new Promise(done => setTimeout(done, 300));
     const inline = document.createElement('script'); inline.text = 'received.push("inline")'; document.body.append(inline);
     return [location.href, typeof kivoRarezaz, received, await (await fetch('kivo-asset://app/x')).text()]`,
  );
  expect(found).toEqual([`${address}/#/a`, 'object', [], 'asset']);
  await run(window, `location.href = 'https://kivo-rarezaz/'`);
  await vi.waitFor(() => expect(links).toEqual(['https://kivo-rarezaz/']));
  await developer.close();
  server.close();
});

test.each([
  ['a script', '<script src="/held.js"></script>'],
  ["a module's import", '<script type="module" src="/module.js"></script>'],
])('a page loads again whose load was stopped at %s', async (_, script) => {
  const asked = Promise.withResolvers<void>();
  let requests = 0;
  const server = createServer(({ url }, response) => {
    response.setHeader('content-type', url === '/' ? 'text/html' : 'text/javascript');
    if (url !== '/held.js') {
      response.end(url === '/' ? `<!doctype html><title></title>${script}` : 'import "/held.js"');
    } else if (++requests === 1) {
      asked.resolve();
    } else {
      response.end('document.title = "Loaded"');
    }
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const pages = { server: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
  const { shell, close } = headlessShell({}, { pages });
  try {
    await shell.whenReady();
    const window = shell.createWindow({ title: 'Stopped', width: 400, height: 300 });
    await asked.promise;
    // As Escape does before the page gets any keys.
    await (await window.session).send('Page.stopLoading');
    await expect.poll(() => window.title).toBe('Loaded');
  } finally {
    await close();
    server.closeAllConnections();
    server.close();
  }
});

test('startup fails with the reason why the browser does not run', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'kivo-browser-'));
  const browser = join(folder, 'browser');
  const missing = headlessShell({}, { browser });
  await expect(missing.shell.whenReady()).rejects.toThrow(`${browser}\n\nInstall Chromium`);
  await missing.close();
  writeFileSync(browser, '#!/bin/sh\necho "No usable sandbox! Install the package." >&2\nexit 1', { mode: 0o755 });
  const broken = headlessShell({}, { browser });
  await expect(broken.shell.whenReady()).rejects.toThrow(/No usable sandbox! Install the package\.$/);
  expect(broken.exits).toEqual([]);
  await broken.close();
  rmSync(folder, { recursive: true });
});

test('pages keep the desktop locale as windows open, close and reload', async () => {
  vi.stubEnv('LANGUAGE', 'de_AT:en');
  const german = headlessShell({ 'index.html': '<!doctype html><title>Pages</title>' });
  vi.unstubAllEnvs();
  try {
    await german.shell.whenReady();
    const newWindow = () => german.shell.createWindow({ title: 'Pages', width: 300, height: 200 });
    const date = (window: BrowserWindow) =>
      vi.waitFor(() => window.page.executeScript(`new Date(2026, 2, 5).toLocaleDateString()`));
    const [first, second] = [newWindow(), newWindow()];
    expect(await Promise.all([date(first), date(second)])).toEqual(['5.3.2026', '5.3.2026']);
    await new Promise<void>(closed => {
      first.on('closed', closed);
      first.close();
    });
    expect(await date(second)).toBe('5.3.2026');
    await second.page.executeScript('location.reload()');
    expect(await date(newWindow())).toBe('5.3.2026');
    expect(await date(second)).toBe('5.3.2026');
  } finally {
    await german.close();
  }
});

test('the browser forgets what was typed into a window once it has closed', async () => {
  const { shell, folder, close } = headlessShell({ 'index.html': '<title>Form</title><input value="">' });
  onTestFinished(close);
  await shell.whenReady();
  const window = shell.createWindow({ title: 'Form', width: 300, height: 200 });
  const isKept = () => {
    const files = globSync(join(folder, 'user-data/browser/Default/Sessions*/*'));
    return files.some(file => readFileSync(file).includes(Buffer.from('Secret', 'utf16le')));
  };
  await vi.waitFor(async () => {
    await window.page.executeScript(`document.querySelector('input').value = 'Secret'`);
    expect(isKept()).toBe(true);
  });
  window.close();
  await vi.waitFor(() => expect(isKept()).toBe(false));
});
