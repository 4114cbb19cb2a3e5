import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';

test('starting the host loads none of the code that only the service runs', async () => {
  const script = `
    import { registerHooks } from 'node:module';
    registerHooks({ load: (url, context, next) => (console.log(url), next(url, context)) });
    await import(${JSON.stringify(new URL('start-host.ts', import.meta.url).href)});`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script]);
  expect(stdout).toContain('/operations/platform/ai.ts');
  const serviceOnly =
    /\/lib\/(infra\/llm-proxy|platform\/ulvo|modules\/(credits|imagegen|email|apps\/scheduled-tasks))\//;
  expect(stdout.split('\n').filter(url => serviceOnly.test(url))).toEqual([]);
});
