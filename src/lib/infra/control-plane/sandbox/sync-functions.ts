/*
 * Does the host's part of what a body's context can't do by itself: text encoding, base64, URLs,
 * random values and `subtle` calls. The synchronous functions are looked up by name, and pass
 * bytes as base64 and structured values as JSON. They throw on bad input, and the caller turns the
 * error into text.
 */
import { randomUUID, webcrypto } from 'node:crypto';

/** Synchronous host functions for a body's context. They take and return only strings. */
export type SyncFunctions = Readonly<Record<string, (first: string, second: string | undefined) => string>>;

interface Decoding {
  readonly encoding: string;
  readonly fatal: boolean;
  readonly ignoreBOM: boolean;
  /** The id of a streaming decode; 0 for a one-shot decode. */
  readonly stream: number;
  readonly more: boolean;
}

/** Create one set per context: it holds the state of streaming decoders. */
export function createSyncFunctions(): SyncFunctions {
  const streams = new Map<number, TextDecoder>();
  return {
    encode: text => Buffer.from(text, 'utf8').toString('base64'),
    encoding: label => new TextDecoder(label).encoding,
    decode(options, bytes = '') {
      const { encoding, fatal, ignoreBOM, stream, more } = JSON.parse(options) as Decoding;
      // The last chunk removes the decoder from the map but still uses it, so that a split
      // character is completed. For a "€" split after two of its three bytes, the first call
      // returns an empty string and the second returns "€".
      const decoder = streams.get(stream) ?? new TextDecoder(encoding, { fatal, ignoreBOM });
      if (more) streams.set(stream, decoder);
      else streams.delete(stream);
      return decoder.decode(Buffer.from(bytes, 'base64'), { stream: more });
    },
    atob,
    btoa,
    url: (address, base) => new URL(address, base).href,
    'url-part': (address, name = 'href') => String(new URL(address)[name as 'href']),
    'url-change'(address, change = '') {
      const [name, value] = JSON.parse(change) as ['search', string];
      const url = new URL(address);
      url[name] = value;
      return url.href;
    },
    'parse-query': query => JSON.stringify([...new URLSearchParams(query)]),
    'write-query': pairs => new URLSearchParams(JSON.parse(pairs) as [string, string][]).toString(),
    random: length => webcrypto.getRandomValues(new Uint8Array(Number(length))).toBase64(),
    uuid: () => randomUUID(),
    'crypto-methods': () => SUBTLE_METHODS.join(' '),
  };
}

const { subtle } = webcrypto;
type SubtleMethod = (...args: unknown[]) => Promise<unknown>;

const SUBTLE_METHODS = Object.getOwnPropertyNames(Object.getPrototypeOf(subtle)).filter(name => name !== 'constructor');

export function callSubtle(method: string, args: unknown[]): Promise<unknown> {
  // Inherited names such as `toString` are refused, too. This throws at once instead of returning
  // a rejected promise, so the call itself must be inside the caller's `try`.
  if (!SUBTLE_METHODS.includes(method)) throw new TypeError(`No such method: ${method}`);
  return (subtle as unknown as Record<string, SubtleMethod>)[method]?.(...args) as Promise<unknown>;
}
