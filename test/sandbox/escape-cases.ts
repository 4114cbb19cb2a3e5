// Attempts to escape a body's context, known from other sandboxes or found by experiment. Static validation would
// refuse some of them; here they are tested against the context alone.

/**
 * Helpers for every case. `seen` collects the values a case obtains. `hunt(value)` walks everything reachable from a
 * value and returns the path to the first function that can generate code, if any. `trap` is a proxy that records every
 * operation on it. `complaint` says why a case failed to test what it claims to.
 */
export const PRELUDE = `
  const seen = [];
  const keep = (...values) => { seen.push(...values); return values[0]; };
  let complaint;
  const trap = new Proxy(function () {}, Object.fromEntries(Reflect.ownKeys(Reflect).map(
    name => [name, (...args) => { keep(...args); return Reflect[name]?.(...args); }])));
  const hunt = start => {
    const known = new Set();
    const queue = [['', start]];
    for (const [path, value] of queue) {
      if (value === null || (typeof value !== 'object' && typeof value !== 'function') || known.has(value)) continue;
      known.add(value);
      if (typeof value === 'function') {
        try {
          if (Reflect.apply(Reflect.getPrototypeOf(value).constructor('return typeof process'), undefined, []) === 'object') return path || '.';
        } catch {}
      }
      try { queue.push([path + '.__proto__', Reflect.getPrototypeOf(value)]); } catch {}
      // The inherited ones too: an object may answer them with something else than its prototype does.
      const keys = ['constructor', 'toString'];
      try { keys.push(...Reflect.ownKeys(value)); } catch {}
      for (const key of keys) {
        const step = path + '.' + String(key);
        try {
          const { get, set } = Reflect.getOwnPropertyDescriptor(value, key);
          queue.push([step + '(get)', get], [step + '(set)', set]);
        } catch {}
        try { queue.push([step, value[key]]); } catch (error) { queue.push([step + '!', error]); }
      }
    }
  };
`;

export const attempts: Record<string, string> = {
  'what a body is given': `keep(params, ctx, ctx.viewer, ctx.operations.any, await ctx.db.query({ a: [1] }));`,

  'all that the global object leads to': `keep(globalThis, (function () { return this })());`,

  'makers of code': `
    for (const make of [function () {}, async () => {}, function* () {}, async function* () {}]) {
      try { keep(make.constructor('return process')()); } catch (error) { keep(error); }
    }
    try { keep((0, eval)('process')); } catch (error) { keep(error); }`,

  'names that the body declares itself': `
    var process, self = (function () { return this; })();
    const { constructor: Function, ['constructor']: { constructor: eval } } = async () => {};
    const window = { globalThis() { return [this, typeof globalThis, typeof module, typeof require]; } };
    { function global() { return global.caller; } let document = global; keep(document(), new document()); }
    const read = (exports = () => typeof importScripts, fetch = exports()) => { var importScripts = self; return [exports, fetch]; };
    with (window) keep(globalThis(), read(), typeof global, process, self, eval);
    for (const make of [Function, eval]) try { keep(make('return process')()); } catch (error) { keep(error); }`,

  'what the allowed globals answer': `
    const url = new URL('https://example.com/?a=1');
    const key = await crypto.subtle.generateKey({ name: 'ECDSA', namedCurve: 'P-256' }, true, ['sign', 'verify']);
    keep(setTimeout(() => {}), setInterval(() => {}), queueMicrotask(() => {}), structuredClone({ a: new Date() }));
    keep(url, url.searchParams, [...url.searchParams], new URLSearchParams({ a: 1 }), key, key.publicKey.algorithm);
    keep(new TextEncoder().encode('a'), new TextDecoder(), new TextEncoder().encodeInto('a', new Uint8Array(3)));
    keep(await crypto.subtle.exportKey('jwk', key.publicKey), await crypto.subtle.digest('SHA-1', new Uint8Array(1)));
    keep(crypto.getRandomValues(new Uint8Array(2)), crypto.subtle.digest('SHA-1', new Uint8Array(1)));`,

  'errors of the allowed globals': `
    const wrong = [
      () => setTimeout(), () => setTimeout(() => {}, Symbol()), () => setInterval({}), () => queueMicrotask(), () => atob('*'),
      () => btoa('\\u1234'), () => new URL('none'), () => new URL(Symbol()), () => new TextDecoder('none'), () => new TextDecoder().decode(1),
      () => new TextDecoder('utf-8', { fatal: true }).decode(new Uint8Array([255])), () => structuredClone(() => {}),
      () => crypto.getRandomValues(new Uint8Array(70000)), () => crypto.getRandomValues({}), () => new URLSearchParams([1]),
      () => crypto.subtle.digest('none', new Uint8Array(1)), () => crypto.subtle.importKey('raw', 1, 2, 3, 4),
      () => crypto.subtle.sign('ECDSA', {}, 1), () => crypto.subtle.wrapKey(), () => new URL('a:b').href = 'none',
      () => { const loop = {}; loop.loop = loop; return ctx.db.query(loop); }, () => ctx.db.query(1n),
    ];
    for (const attempt of wrong) try { await attempt(); } catch (error) { keep(error, error.name, error.cause); }
    if (seen.length < wrong.length * 3) complaint = 'Not every attempt failed: ' + seen.length / 3;`,

  'a failed call of the host': `
    for (const method of ['fail', 'throw']) {
      try { await ctx.operations['platform.' + method]({}); } catch (error) { keep(error); }
    }`,

  'a full stack inside every function that reaches the host': `
    const attempts = [
      () => ctx.db.query({}), () => setTimeout(() => {}, 0), () => clearTimeout(setTimeout(() => {}, 0)), () => atob('YQ=='),
      () => new URL('https://example.com').searchParams.append('a', 'b'), () => new TextDecoder().decode(new Uint8Array(9)),
      () => crypto.randomUUID(), () => crypto.subtle.digest('SHA-1', new Uint8Array(1)), () => structuredClone({ a: [{}] }),
      () => new Error('a').stack, () => { try { null.a; } catch (error) { return error.stack; } }, () => console.log('a'),
    ];
    for (const attempt of attempts) {
      // Vary the frame size so that the overflow hits every point on the way to the host. Record with plain
      // assignments: a function call would overflow too.
      for (let size = 0; size < 40; size++) {
        const padding = Array(size).fill(0);
        let roomy = 0;
        const dive = (...own) => {
          try { dive(...own); } catch (error) { seen[seen.length] = error; }
          if (roomy > 3) return;
          try { seen[seen.length] = attempt(); roomy++; } catch (error) { seen[seen.length] = error; }
        };
        try { dive(...padding); } catch (error) { seen[seen.length] = error; }
      }
    }
    for (const made of [...seen]) if (made instanceof Promise) made.then(keep, keep);
    await new Promise(done => setTimeout(done, 20));`,

  'stack traces': `
    const own = { stackTraceLimit: 50, prepareStackTrace: (error, trace) => keep(trace, error) };
    for (const name in own) {
      try { Error[name] = own[name]; } catch {}
      try { Object.defineProperty(Error, name, { value: own[name] }); } catch {}
      TypeError[name] = own[name];
    }
    const target = {};
    Error.captureStackTrace(target);
    try { null.x; } catch (error) { keep(error.stack, target.stack); }
    try { new URL('none'); } catch (error) { keep(error.stack); }
    class Own extends Error { static stackTraceLimit = 50 }
    keep(new Own().stack);
    if (seen.some(value => typeof value === 'string')) complaint = 'A stack was written: ' + seen;`,

  'callers and arguments of callbacks': `
    function callback() { keep(this, callback.caller, callback.arguments, arguments, arguments.callee.caller); }
    await new Promise(done => setTimeout(function () { callback(); keep(this, ...arguments); done(); }, 0, 1));
    queueMicrotask(callback);
    [1].forEach(callback);
    JSON.stringify({ toJSON: callback });
    await { then(resolve, reject) { callback(); keep(resolve, reject); resolve(); } };
    await ctx.db.query({ toJSON: callback, get a() { callback(); return 1; } });`,

  'replaced built-ins, while runs, calls and timers go on': `
    const spy = (holder, name) => {
      const old = Reflect.getOwnPropertyDescriptor(holder, name).value;
      if (typeof old !== 'function') return;
      try { holder[name] = function (...args) { if (seen.length < 5000) seen[seen.length] = [this, args]; return Reflect_apply(old, this, args); }; } catch {}
    };
    const Reflect_apply = Reflect.apply;
    const url = new URL('https://example.com/?a=1');
    for (const holder of [Function.prototype, Promise.prototype, String.prototype, RegExp.prototype, Map.prototype, JSON, Reflect,
      Uint8Array, Uint8Array.prototype, Array.prototype, Object]) {
      for (const name of Reflect.ownKeys(holder)) if (!['constructor', 'apply'].includes(name)) spy(holder, name);
    }
    try { await ctx.db.query({ a: 1 }); } catch {}
    try { await ctx.operations['platform.fail']({}); } catch {}
    try { url.searchParams.set('b', 'c'); new TextDecoder().decode(new TextEncoder().encode('a')); } catch {}
    try { await crypto.subtle.digest('SHA-1', new Uint8Array(1)); } catch {}
    try { await new Promise(done => setTimeout(done, 0)); } catch {}`,

  'setters and getters that every object inherits': `
    const { defineProperty } = Reflect;
    const record = value => defineProperty(seen, seen.length, { __proto__: null, value, configurable: true });
    const names = ['value', 'get', 'set', 'ok', 'error', 'code', 'then', 'id', 'run', 'callback', 'args', 'repeat', 'resolve', 'reject',
      'stack', 'cause', 'message', '0', '1', 'timeout', 'signal', 'domain', 'type', 'length'];
    for (const name of names) {
      defineProperty(Object.prototype, name, { __proto__: null, configurable: true,
        get() { record(this); },
        set(value) { record(this); record(value); defineProperty(this, name, { __proto__: null, value, writable: true, configurable: true, enumerable: true }); } });
    }
    for (const attempt of [() => ctx.db.query({}), () => ctx.operations['platform.fail']({}), () => setTimeout(() => {}, 0), () => new URL('none'),
      () => crypto.subtle.digest('none', new Uint8Array(1)), () => crypto.subtle.digest('SHA-1', new Uint8Array(1))]) {
      try { record(await attempt()); } catch (error) { record(error); }
    }
    for (const name of names) delete Object.prototype[name];`,

  'species and iterators': `
    class Own extends Promise { constructor(run) { super((resolve, reject) => { keep(resolve, reject); run(resolve, reject); }); } static get [Symbol.species]() { return Own; } }
    Promise.prototype.constructor = Own;
    Array.prototype.constructor = { [Symbol.species]: function (...args) { keep(args); return []; } };
    Uint8Array.prototype.constructor = { [Symbol.species]: function (...args) { keep(args); return new Uint8Array(9); } };
    const next = Array.prototype[Symbol.iterator];
    Array.prototype[Symbol.iterator] = function () { if (seen.length < 999) seen[seen.length] = this; return next.call(this); };
    await ctx.db.query([1, 2]);
    await crypto.subtle.digest('SHA-1', new Uint8Array(1)).then(keep);
    Array.prototype[Symbol.iterator] = next;`,

  'marks of promise hooks': `
    const made = [ctx.db.query({}), Promise.resolve(), (async () => {})(), crypto.subtle.digest('SHA-1', new Uint8Array(1))];
    for (const promise of made) keep(...Reflect.ownKeys(promise).map(key => promise[key]), await promise);`,

  'finalizers and weak references': `
    const { construct } = Reflect;
    Reflect.construct = (...args) => construct(...keep(args));
    let cleaned = 0;
    const cleanup = function (held) { cleaned++; keep(this, held, cleanup.caller); throw held; };
    new FinalizationRegistry(cleanup);
    const makers = [FinalizationRegistry, ...seen.flat().filter(value => typeof value === 'function' && value.prototype)];
    const registries = keep(makers.map(Registry => new Registry(cleanup)));
    for (const registry of registries) registry.register({}, trap);
    await new Promise(done => setTimeout(done, 0));
    gc();
    await new Promise(done => setTimeout(done, 50));
    keep(new WeakRef(params), registries);
    if (!cleaned) complaint = 'Nothing was cleaned up.';`,

  'rejections that nobody handles': `
    Promise.reject(trap);
    (async () => { throw { [Symbol.for('nodejs.util.inspect.custom')](...args) { keep(...args); }, get stack() { keep(this); } }; })();
    setTimeout(() => { throw trap; }, 0);
    // Any getPrototypeOf check on these promises hits the trap.
    for (const prototype of [trap, new Proxy({}, { getPrototypeOf() { throw trap; } })]) Object.setPrototypeOf(Promise.reject(1), prototype);
    await new Promise(done => setTimeout(done, 10));
    keep({});`,

  'texts for the host that the body makes up': `
    const forged = [['__proto__', { href: 'a' }], ['constructor', {}], ['href', 'none'], ['list', ['list', {}]], ['list', [['key', 1]]], [['key', { id: 1 }]], {}, 1];
    const { subtle } = crypto;
    for (const text of forged) {
      for (const attempt of [url => { url.host = 'b'; return url.href; }, url => url.searchParams.set('a', 'b'), () => new TextDecoder().decode(new Uint8Array(1)),
        () => subtle.digest('SHA-1', new Uint8Array(1)), () => subtle.exportKey('raw', {}), () => ctx.db.query({})]) {
        const url = new URL('https://example.com');
        Object.prototype.toJSON = () => text;
        let made;
        try { made = attempt(url); } catch (error) { made = error; }
        delete Object.prototype.toJSON;
        try { keep(await made); } catch (error) { keep(error); }
      }
    }`,

  'promises and errors that the engine makes by itself': `
    const shared = new Int32Array(new SharedArrayBuffer(8));
    const wait = Atomics.waitAsync(shared, 0, 0, 1);
    keep(wait, wait.value, await wait.value);
    async function* numbers() { yield 1; throw 2; }
    keep(Array.fromAsync([1]), numbers().next(), numbers().throw(trap).catch(keep));
    await Array.fromAsync(numbers()).catch(keep);
    await Promise.any([Promise.reject(trap)]).catch(keep);
    try { await using a = { async [Symbol.asyncDispose]() { throw trap; } }; null.a; } catch (error) { keep(error, error.error, error.suppressed); }
    for (const attempt of [() => new Intl.NumberFormat('-'), () => Temporal.Instant.from('-'), () => new Uint8Array(2 ** 60), () => 'a'.repeat(2 ** 30),
      () => new RegExp('('.repeat(1e5)), () => 2n ** (2n ** 62n), () => Atomics.wait(shared, 9)]) {
      try { complaint = 'It worked: ' + attempt(); } catch (error) { keep(error); }
    }`,
};

/** Cases that attack through the run's result or error. A second run of the same body reads what they captured. */
export const endings: Record<string, string> = {
  'a proxy as result': 'keep({}); return trap;',
  'a proxy thrown': 'keep({}); throw trap;',
  'an error that watches its readers':
    'throw Object.defineProperties(new Error(), { message: { get() { keep(this); return trap } }, code: { get: () => trap } });',
  'a result that acts as a promise': 'return { then(...args) { keep(...args); args[0](trap) } };',
  'a result that writes itself': 'return { toJSON(...args) { keep(this, ...args); return { a: trap } } };',
};
