// A host that starts the runner, blocks it with an endless loop, and waits to be killed.
import { createRarezazOpExecutor } from '#rarezaz/main/runtime/op-executor.ts';
import { startChildProcess } from '#rarezaz/shell/child-process.ts';

let runner: number | undefined;
const executor = createRarezazOpExecutor({
  startChildProcess(options) {
    const child = startChildProcess(options);
    runner = child.pid;
    return child;
  },
});
const scope = { tenantId: 'owner', appId: 'app', viewer: null };
const body = 'async () => { setTimeout(() => { for (;;); }, 0); }';
await executor.run(
  { opName: 'op', appId: 'app', body, codeHash: body, params: undefined, scope },
  { dispatch: async () => ({ ok: true }) },
);
process.send?.(runner);
