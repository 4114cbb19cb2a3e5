import type { CallSync, ContextFunctions, HostFunctions, SafeGlobals } from './boundary.ts';
import type { makeValueCodec as MakeValueCodec, ValueCodec } from './value-codec.ts';

interface KeyMetadata {
  readonly id: number;
  readonly type: string;
  readonly extractable: boolean;
  readonly algorithm: unknown;
  readonly usages: readonly string[];
}

/** The `crypto` global. Keys stay in the host; a body only holds numeric handles that it can't forge. */
export function installCrypto(
  callSync: CallSync,
  startCrypto: HostFunctions['startCrypto'],
  dropKey: HostFunctions['dropKey'],
  makeValueCodec: typeof MakeValueCodec,
): Pick<ContextFunctions, 'settleCrypto'> & { globals: Pick<SafeGlobals, 'crypto'> } {
  const { fromBase64 } = Uint8Array;
  const tasks: Record<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }> =
    Object.create(null);
  let taskCount = 0;
  const unusedKeys = new FinalizationRegistry<number>(id => dropKey(id));
  let codec: ValueCodec;

  class CryptoKey {
    readonly #id: number;
    readonly type: string;
    readonly extractable: boolean;
    readonly algorithm: unknown;
    readonly usages: readonly string[];

    static {
      codec = makeValueCodec(
        (value): value is CryptoKey => #id in value,
        key => key.#id,
        metadata => new CryptoKey(metadata as KeyMetadata),
      );
    }

    constructor({ id, type, extractable, algorithm, usages }: KeyMetadata) {
      this.#id = id;
      this.type = type;
      this.extractable = extractable;
      this.algorithm = algorithm;
      this.usages = usages;
      unusedKeys.register(this, id);
    }
  }

  const subtle: Record<string, (...args: unknown[]) => Promise<unknown>> = {};
  for (const method of callSync('crypto-methods').split(' ')) {
    subtle[method] = (...args) =>
      new Promise((resolve, reject) => {
        const packed = codec.write(args);
        const task = ++taskCount;
        tasks[task] = { resolve, reject };
        try {
          startCrypto(task, method, packed);
        } catch {
          throw new Error('The operation could not be started.');
        }
      });
  }

  return {
    settleCrypto(task, ok, text) {
      const waiting = tasks[task];
      if (!waiting) return;
      delete tasks[task];
      if (ok) return waiting.resolve(codec.read(text));
      const { name, message } = JSON.parse(text);
      waiting.reject(Object.assign(new Error(message), { name }));
    },
    globals: {
      crypto: {
        subtle,
        getRandomValues<Target extends ArrayBufferView<ArrayBuffer>>(target: Target): Target {
          if (!ArrayBuffer.isView(target)) throw new TypeError('Only a typed array can be filled');
          const { buffer, byteOffset, byteLength } = target;
          new Uint8Array(buffer, byteOffset, byteLength).set(fromBase64(callSync('random', String(byteLength))));
          return target;
        },
        randomUUID: () => callSync('uuid'),
      },
    },
  };
}
