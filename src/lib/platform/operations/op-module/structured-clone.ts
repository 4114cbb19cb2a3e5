/** `structuredClone`, implemented entirely inside the context. */
export function makeStructuredClone(): (value: unknown, options?: { transfer?: Iterable<ArrayBuffer> }) => unknown {
  const ERRORS = [Error, EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError];

  function refuse(value: unknown): never {
    const error = new Error(`${typeof value === 'symbol' ? 'A symbol' : String(value)} could not be cloned.`);
    error.name = 'DataCloneError';
    throw error;
  }

  /** Creates the empty copy of an object. `fill` runs after the copy is registered, so cycles work. */
  function begin(value: object, copy: (part: unknown) => unknown): { made: object; fill?: () => void } {
    if (Array.isArray(value)) {
      const made = new Array(value.length);
      return { made, fill: () => fillFields(value, made, copy) };
    }
    if (value instanceof Date) return { made: new Date(value.getTime()) };
    if (value instanceof RegExp) return { made: new RegExp(value.source, value.flags) };
    if (value instanceof Boolean || value instanceof Number || value instanceof String || value instanceof BigInt) {
      return { made: Object(value.valueOf()) };
    }
    if (value instanceof ArrayBuffer) return { made: value.slice(0) };
    if (ArrayBuffer.isView(value)) {
      const View = value.constructor as new (buffer: unknown, offset: number, length: number) => object;
      const length = value instanceof DataView ? value.byteLength : (value as Uint8Array).length;
      return { made: new View(copy(value.buffer), value.byteOffset, length) };
    }
    if (value instanceof Map) {
      const made = new Map();
      return {
        made,
        fill: () => {
          for (const [key, part] of [...value]) made.set(copy(key), copy(part));
        },
      };
    }
    if (value instanceof Set) {
      const made = new Set();
      return {
        made,
        fill: () => {
          for (const part of [...value]) made.add(copy(part));
        },
      };
    }
    if (Error.isError(value)) {
      const Kind = ERRORS.find(kind => kind.name === value.name) ?? Error;
      const made = new Kind(value.message);
      return { made, fill: () => Object.hasOwn(value, 'cause') && Object.assign(made, { cause: copy(value.cause) }) };
    }
    if (value instanceof Promise || value instanceof WeakMap || value instanceof WeakSet || value instanceof WeakRef) {
      return refuse(value);
    }
    const made = {};
    return { made, fill: () => fillFields(value, made, copy) };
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
        const { made, fill } = begin(part, copy);
        copies.set(part, made);
        fill?.();
      }
      return copies.get(part);
    };
    const made = copy(value);
    // Transferred buffers were copied above; detaching them now is indistinguishable from a real transfer.
    for (const buffer of options?.transfer ?? []) buffer.transfer();
    return made;
  };
}
