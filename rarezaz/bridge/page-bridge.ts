import type { PageBridge } from '#rarezaz/shared/page-bridge.ts';
import type { BridgeSettings, HostMessage, PageMessage } from './wire.ts';

/**
 * Gives a page of the host its bridge. Every other document, embedded or foreign, gets nothing; the host checks the same
 * again for each message.
 */
export function installPageBridge(settings: BridgeSettings, pieceLength: number): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const send = globals[settings.sender] as ((text: string) => void) | undefined;
  delete globals[settings.sender];
  // A sandboxed document has the address of the host's pages, but not their origin.
  if (!send || window.top !== window || window.origin !== settings.origin) return;

  const { bytesMark } = settings;
  const holdsBytes = (value: unknown): boolean =>
    typeof value === 'object' &&
    value !== null &&
    (value instanceof Uint8Array || (Array.isArray(value) ? value : Object.values(value)).some(holdsBytes));

  function post(message: PageMessage): void {
    const text = JSON.stringify(
      message,
      holdsBytes(message)
        ? (_key, value) => (value instanceof Uint8Array ? bytesMark + value.toBase64() : value)
        : undefined,
    );
    for (let start = 0; start < text.length; start += pieceLength) {
      const end = start + pieceLength;
      send?.((end < text.length ? '+' : '.') + text.slice(start, end));
    }
  }

  const calls = new Map<number, { resolve(reply: unknown): void; reject(error: Error): void }>();
  const subscribers = new Map<string, Set<{ readonly callback: (payload: unknown) => void }>>();
  let lastNumber = 0;

  function take(message: HostMessage): void {
    if ('event' in message) {
      for (const { callback } of [...(subscribers.get(message.event) ?? [])]) {
        try {
          callback(message.payload);
        } catch (error) {
          reportError(error);
        }
      }
    } else if ('files' in message) {
      waitingFiles.get(message.files)?.known(message.paths);
    } else {
      const call = calls.get(message.call);
      calls.delete(message.call);
      if ('error' in message) {
        const { message: text, ...rest } = message.error;
        call?.reject(Object.assign(new Error(text), rest));
      } else {
        call?.resolve(message.reply);
      }
    }
  }

  let pieces = '';
  const receiver = {
    receive(text: string): void {
      pieces += text.slice(1);
      if (text[0] === '+') return;
      const whole = pieces;
      pieces = '';
      const bytes = (_key: string, value: unknown): unknown =>
        typeof value === 'string' && value.startsWith(bytesMark)
          ? Uint8Array.fromBase64(value.slice(bytesMark.length))
          : value;
      take(JSON.parse(whole, whole.includes(bytesMark) ? bytes : undefined));
    },
    file: (number: number, index: number): File | undefined => waitingFiles.get(number)?.files[index],
  };
  Object.defineProperty(window, settings.receiver, { value: Object.freeze(receiver) });

  // A page may ask for a file's path only while it handles the drop or the choice, and wants it at once. So the event
  // waits until the host has told the paths, and is then raised again.
  const paths = new WeakMap<File, string>();
  const waitingFiles = new Map<number, { readonly files: readonly File[]; known(paths: readonly string[]): void }>();

  function learnPaths(event: Event, fileList: FileList | null | undefined, raiseAgain: () => void): void {
    const files = [...(fileList ?? [])];
    if (files.every(file => paths.has(file))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const number = ++lastNumber;
    waitingFiles.set(number, {
      files,
      known(found) {
        waitingFiles.delete(number);
        for (const [index, file] of files.entries()) paths.set(file, found[index] ?? '');
        raiseAgain();
      },
    });
    post({ files: number, count: files.length });
  }

  window.addEventListener(
    'drop',
    event => {
      const { target, dataTransfer } = event;
      if (!dataTransfer?.files.length) return;
      // What a drop carries can be read only while it is handled.
      const copy = new DataTransfer();
      for (const file of dataTransfer.files) copy.items.add(file);
      for (const type of dataTransfer.types) if (type !== 'Files') copy.setData(type, dataTransfer.getData(type));
      const { bubbles, cancelable, composed, clientX, clientY, screenX, screenY } = event;
      const { ctrlKey, shiftKey, altKey, metaKey } = event;
      const place = { bubbles, cancelable, composed, clientX, clientY, screenX, screenY };
      learnPaths(event, copy.files, () =>
        target?.dispatchEvent(
          new DragEvent('drop', { ...place, ctrlKey, shiftKey, altKey, metaKey, dataTransfer: copy }),
        ),
      );
    },
    true,
  );
  for (const type of ['input', 'change']) {
    window.addEventListener(
      type,
      event => {
        const input = event.target;
        if (!(input instanceof HTMLInputElement) || input.type !== 'file') return;
        learnPaths(event, input.files, () => input.dispatchEvent(new Event(type, { bubbles: true, composed: true })));
      },
      true,
    );
  }

  // The browser can show addresses of the host's schemes but not fetch them.
  const ownAddress = (url: string): string | undefined => {
    const scheme = settings.schemes.find(each => url.startsWith(`${each}:`));
    return scheme && `${settings.origin}/~${scheme}/${url.slice(scheme.length + 1).replace(/^\/+/, '')}`;
  };
  const browserFetch = window.fetch;
  window.fetch = (input, init) => {
    const own = ownAddress(input instanceof Request ? input.url : String(input));
    if (!own) return browserFetch.call(window, input, init);
    return browserFetch.call(window, input instanceof Request ? new Request(own, input) : own, init);
  };
  // Addresses outside open where the host decides, so a page never gets a window of its own.
  window.open = url => {
    if (url) post({ open: new URL(url, document.baseURI).href });
    return null;
  };

  const bridge: PageBridge = {
    invoke: (channel, request) =>
      new Promise((resolve, reject) => {
        const call = ++lastNumber;
        post({ call, channel, request });
        calls.set(call, { resolve, reject });
      }),
    on(event, callback) {
      const subscription = { callback };
      const others = subscribers.get(event) ?? new Set();
      subscribers.set(event, others.add(subscription));
      return () => void others.delete(subscription);
    },
    assetUrl(appId, name, versionId) {
      const version = versionId ? `?v=${encodeURIComponent(versionId)}` : '';
      return `kivo-asset://app/${encodeURIComponent(appId)}/${encodeURIComponent(name)}${version}`;
    },
    isStandalone: () => new URLSearchParams(location.search).get('standalone') === '1',
    pathForFile: file => paths.get(file) ?? '',
  };
  Object.defineProperty(window, 'kivoRarezaz', { value: Object.freeze(bridge), enumerable: true });
}
