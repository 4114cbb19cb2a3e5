import type { PageBridge } from '#rarezaz/shared/page-bridge.ts';
import type { HostMessage, openWire, PageMessage } from './wire.ts';

/** What the page's side and the host's side of the bridge must agree on. The names are drawn anew for each host. */
export interface BridgeSettings {
  readonly origin: string;
  /** Global function through which the page sends; it is gone before the page's own scripts run. */
  readonly sender: string;
  /** Global object through which the host reaches the bridge. */
  readonly receiver: string;
  /** Begins a text that stands for a byte array. */
  readonly bytesMark: string;
  /** The host's own schemes: what a page fetches from them goes through its own origin. */
  readonly schemes: readonly string[];
}

/**
 * Gives a page of the host its bridge. Every other document, embedded or foreign, gets nothing; the host checks the same
 * again for each message. Runs before the document's own scripts, from its text alone: it uses nothing from outside itself.
 */
export function installPageBridge(open: typeof openWire, settings: BridgeSettings): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const send = globals[settings.sender] as ((text: string) => void) | undefined;
  delete globals[settings.sender];
  // A sandboxed document has the address of the host's pages, but not their origin.
  if (!send || window.top !== window || window.origin !== settings.origin) return;

  const wire = open(settings.bytesMark);
  function post(message: PageMessage): void {
    const pieces = wire.cut(message);
    for (let next = pieces.next(); !next.done; next = pieces.next()) send?.(next.value);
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

  const receiver = {
    receive(piece: string): void {
      const message = wire.join(piece) as HostMessage | undefined;
      if (message) take(message);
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
