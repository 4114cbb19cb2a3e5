// Runs every case in `vm` contexts and reports what each one reached. This is a separate process because V8 and Node
// write stack overflows and unhandled rejections to stderr.
import { AsyncLocalStorage, createHook } from 'node:async_hooks';
import type { OpFacade } from '#infra/control-plane/local/op-executor.ts';
import { VmOpExecutor } from '#infra/control-plane/local/vm-op-executor.ts';
import { attempts, endings, PRELUDE } from './escape-cases.ts';

const facade: OpFacade = {
  async dispatch(method, params) {
    if (method === 'platform.throw') throw new TypeError('thrown by the host');
    if (method === 'platform.fail') return { ok: false, error: 'refused', code: 'no', expected: true };
    return { ok: true, value: { method, params, list: [{}] } };
  },
};
const viewer = { kind: 'user', id: 'me', isOwner: true, roles: ['a'] } as const;
const executor = new VmOpExecutor();
const run = (body: string, params: unknown) =>
  executor.run(
    { opName: 'op', appId: 'app', body, codeHash: body, params, scope: { tenantId: 'owner', appId: 'app', viewer } },
    facade,
  );

// With async hooks enabled, Node tags every promise, including those of the contexts.
createHook({ init() {}, destroy() {} }).enable();
const storage = new AsyncLocalStorage();

for (const [name, attempt] of Object.entries(attempts)) {
  const body = `async (params, ctx) => { ${PRELUDE} ${attempt}; return [seen.length > 0, hunt(seen) ?? complaint ?? 'nothing']; }`;
  process.send?.([name, await storage.run({ process }, () => run(body, { a: [{ b: 1 }] }))]);
}
for (const [name, ending] of Object.entries(endings)) {
  // The first run ends with the attack. A second run of the same body reads what was captured.
  const body = `async (params, ctx) => { ${PRELUDE}
    if (params.again) return [globalThis.caught.length > 0, hunt(globalThis.caught) ?? 'nothing'];
    globalThis.caught = seen;
    ${ending} }`;
  await run(body, {});
  process.send?.([name, await run(body, { again: true })]);
}
// The bodies' timers would keep the process alive.
process.send?.(['end'], () => process.exit());
