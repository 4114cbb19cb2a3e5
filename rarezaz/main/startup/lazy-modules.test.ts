import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { LAYERS } from '../../../scripts/layers.js';

test('starting the host loads none of the code that only the service runs', async () => {
  const script = `
    import { registerHooks } from 'node:module';
    registerHooks({ load: (url, context, next) => (console.log(url), next(url, context)) });
    await import(${JSON.stringify(new URL('start-host.ts', import.meta.url).href)});`;
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script]);
  expect(stdout).toContain('/operations/platform/ai.ts');
  const isOfService = (url: string) => LAYERS.service.some(path => url.includes(`/${path}`));
  expect(stdout.split('\n').filter(isOfService)).toEqual([]);
});
