import type { PageBridge } from '#rarezaz/shared/page-bridge.ts';
import type { HostMessage, openWire, PageMessage } from './wire.ts';

/** Settings shared by both ends of the bridge. The names are random for each host process. */
export interface BridgeSettings {
  readonly origin: string;
  /** Name of the global function that the page sends through. It is deleted before page scripts run. */
  readonly sender: string;
  /** Name of the global object through which the host delivers messages. */
  readonly receiver: string;
  /** Prefix of the placeholder strings that stand for byte arrays. */
  readonly bytesPrefix: string;
  /** More gain nothing; with fewer, browser and host wait for each other. */
  readonly maxChunksInFlight: number;
  /** The host's custom schemes. Fetches of these are rewritten to the page's origin. */
  readonly schemes: readonly string[];
}

/**
 * Installs `window.kivoRarezaz` in the host's top-level page, and in no other document; the host verifies the sender of
 * each message too. Injected as source text before page scripts run, so it must not reference anything outside itself.
 */
export function installPageBridge(open: typeof openWire, settings: BridgeSettings): void {
  const globals = globalThis as unknown as Record<string, unknown>;
  const send = globals[settings.sender] as ((text: string) => void) | undefined;
  delete globals[settings.sender];
  // A sandboxed document can have the host's URL, but its origin is opaque.
  if (!send || window.top !== window || window.origin !== settings.origin) return;

  const wire = open(settings.bytesPrefix);
  const sendQueue: Iterator<string, undefined>[] = [];
  let inFlight = 0;
  let isUnloading = false;
  function post(message: PageMessage): void {
    sendQueue.push(wire.encode(message));
    sendNext();
  }
  /** All pages share one pipe to the host, so a large message must not fill it. */
  function sendNext(): void {
    while (sendQueue[0] && (isUnloading || inFlight < settings.maxChunksInFlight)) {
      const { value: chunk, done } = sendQueue[0].next();
      if (done) {
        sendQueue.shift();
        continue;
      }
      // The host acknowledges all chunks but a message's last.
      if (!chunk.startsWith('.')) inFlight++;
      send?.(chunk);
    }
  }
  for (const event of ['beforeunload', 'pagehide']) {
    window.addEventListener(event, () => {
      // Afterwards nothing can be sent any more, such as the state that is being saved.
      isUnloading = true;
      sendNext();
    });
  }

  const calls = new Map<number, { resolve(reply: unknown): void; reject(error: Error): void }>();
  const subscribers = new Map<string, Set<{ readonly callback: (payload: unknown) => void }>>();
  let lastId = 0;

  function onMessage(message: HostMessage): void {
    if ('event' in message) {
      for (const { callback } of [...(subscribers.get(message.event) ?? [])]) {
        try {
          callback(message.payload);
        } catch (error) {
          reportError(error);
        }
      }
    } else if ('files' in message) {
      pendingFiles.get(message.files)?.onResolved(message.paths);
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
    acknowledge(): void {
      inFlight--;
      sendNext();
    },
    receive(chunk: string): void {
      const message = wire.decode(chunk) as HostMessage | undefined;
      if (message) onMessage(message);
    },
    file: (id: number, index: number): File | undefined => pendingFiles.get(id)?.files[index],
  };
  Object.defineProperty(window, settings.receiver, { value: Object.freeze(receiver) });

  // `pathForFile` is synchronous, but only the host can resolve a path. So drop and change events are held back until
  // the host has sent the paths, and then dispatched again.
  const paths = new WeakMap<File, string>();
  const pendingFiles = new Map<
    number,
    { readonly files: readonly File[]; onResolved(paths: readonly string[]): void }
  >();

  function resolvePaths(event: Event, fileList: FileList | null | undefined, redispatch: () => void): void {
    const files = [...(fileList ?? [])];
    if (files.every(file => paths.has(file))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const id = ++lastId;
    pendingFiles.set(id, {
      files,
      onResolved(resolved) {
        pendingFiles.delete(id);
        for (const [index, file] of files.entries()) paths.set(file, resolved[index] ?? '');
        redispatch();
      },
    });
    post({ files: id, count: files.length });
  }

  window.addEventListener(
    'drop',
    event => {
      const { target, dataTransfer } = event;
      if (!dataTransfer?.files.length) return;
      // A drop's `dataTransfer` is readable only during the event.
      const copy = new DataTransfer();
      for (const file of dataTransfer.files) copy.items.add(file);
      for (const type of dataTransfer.types) if (type !== 'Files') copy.setData(type, dataTransfer.getData(type));
      const { bubbles, cancelable, composed, clientX, clientY, screenX, screenY } = event;
      const { ctrlKey, shiftKey, altKey, metaKey } = event;
      const init = { bubbles, cancelable, composed, clientX, clientY, screenX, screenY };
      resolvePaths(event, copy.files, () =>
        target?.dispatchEvent(
          new DragEvent('drop', { ...init, ctrlKey, shiftKey, altKey, metaKey, dataTransfer: copy }),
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
        resolvePaths(event, input.files, () => input.dispatchEvent(new Event(type, { bubbles: true, composed: true })));
      },
      true,
    );
  }

  // Chromium can display custom-scheme URLs but not fetch() them.
  const toWebUrl = (url: string): string | undefined => {
    const scheme = settings.schemes.find(each => url.startsWith(`${each}:`));
    return scheme && `${settings.origin}/~${scheme}/${url.slice(scheme.length + 1).replace(/^\/+/, '')}`;
  };
  const browserFetch = window.fetch;
  window.fetch = (input, init) => {
    const webUrl = toWebUrl(input instanceof Request ? input.url : String(input));
    if (!webUrl) return browserFetch.call(window, input, init);
    return browserFetch.call(window, input instanceof Request ? new Request(webUrl, input) : webUrl, init);
  };
  // The host decides where external URLs open; a page never gets a popup.
  window.open = url => {
    if (url) post({ open: new URL(url, document.baseURI).href });
    return null;
  };

  // The desktop shows notifications. With the browser's own permission, embedded sites could show them too.
  class DesktopNotification {
    static readonly permission = 'granted';
    static requestPermission = async (): Promise<string> => 'granted';
    /** Never called: the host brings the window to the front by itself. */
    onclick = null;
    constructor(title: string, { body = '', tag = '' }: NotificationOptions = {}) {
      post({ notify: { title, body, tag } });
    }
    close(): void {}
  }
  Object.defineProperty(window, 'Notification', { value: DesktopNotification });

  const bridge: PageBridge = {
    invoke: (channel, request) =>
      new Promise((resolve, reject) => {
        const call = ++lastId;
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
      const encode = (text: string) => encodeURIComponent(text.toWellFormed());
      return `kivo-asset://app/${encode(appId)}/${encode(name)}${versionId ? `?v=${encode(versionId)}` : ''}`;
    },
    isStandalone: () => new URLSearchParams(location.search).get('standalone') === '1',
    pathForFile: file => paths.get(file) ?? '',
  };
  Object.defineProperty(window, 'kivoRarezaz', { value: Object.freeze(bridge), enumerable: true });
}
