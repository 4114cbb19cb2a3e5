/** `structuredClone`, implemented entirely inside the context. */
export function makeStructuredClone(): (value: unknown, options?: { transfer?: Iterable<ArrayBuffer> }) => unknown {
  const ERRORS = [Error, EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError];

  function refuse(value: unknown): never {
    const error = new Error(`${typeof value === 'symbol' ? 'A symbol' : String(value)} could not be cloned.`);
    error.name = 'DataCloneError';
    throw error;
  }

  /** Creates the empty copy of an object. `fill` runs after the copy is registered, so cycles work. */
  function begin(value: object, copy: (part: unknown) => unknown): { clone: object; fill?: () => void } {
    if (Array.isArray(value)) {
      const clone = new Array(value.length);
      return { clone, fill: () => fillFields(value, clone, copy) };
    }
    if (value instanceof Date) return { clone: new Date(value.getTime()) };
    if (value instanceof RegExp) return { clone: new RegExp(value.source, value.flags) };
    if (value instanceof Boolean || value instanceof Number || value instanceof String || value instanceof BigInt) {
      return { clone: Object(value.valueOf()) };
    }
    if (value instanceof ArrayBuffer) return { clone: value.slice(0) };
    if (ArrayBuffer.isView(value)) {
      const View = value.constructor as new (buffer: unknown, offset: number, length: number) => object;
      const length = value instanceof DataView ? value.byteLength : (value as Uint8Array).length;
      return { clone: new View(copy(value.buffer), value.byteOffset, length) };
    }
    if (value instanceof Map) {
      const clone = new Map();
      return {
        clone,
        fill: () => {
          for (const [key, part] of [...value]) clone.set(copy(key), copy(part));
        },
      };
    }
    if (value instanceof Set) {
      const clone = new Set();
      return {
        clone,
        fill: () => {
          for (const part of [...value]) clone.add(copy(part));
        },
      };
    }
    if (Error.isError(value)) {
      const Kind = ERRORS.find(kind => kind.name === value.name) ?? Error;
      const clone = new Kind(value.message);
      return { clone, fill: () => Object.hasOwn(value, 'cause') && Object.assign(clone, { cause: copy(value.cause) }) };
    }
    if (value instanceof Promise || value instanceof WeakMap || value instanceof WeakSet || value instanceof WeakRef) {
      return refuse(value);
    }
    const clone = {};
    return { clone, fill: () => fillFields(value, clone, copy) };
  }

  function fillFields(from: object, to: object, copy: (part: unknown) => unknown): void {
    for (const key of Object.keys(from)) {
      const value = copy((from as Record<string, unknown>)[key]);
      Object.defineProperty(to, key, { value, writable: true, enumerable: true, configurable: true });
    }
  }

  return (value, options) => {
    const copies = new Map<unknown, unknown>();
    const copy = (part: unknown): unknown => {
      if (typeof part === 'function' || typeof part === 'symbol') return refuse(part);
      if (typeof part !== 'object' || part === null) return part;
      if (!copies.has(part)) {
        const { clone, fill } = begin(part, copy);
        copies.set(part, clone);
        fill?.();
      }
      return copies.get(part);
    };
    const clone = copy(value);
    // Transferred buffers were copied above; detaching them now is indistinguishable from a real transfer.
    for (const buffer of options?.transfer ?? []) buffer.transfer();
    return clone;
  };
}
