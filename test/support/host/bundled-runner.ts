import { join } from 'node:path';
import { build } from 'rolldown';
import { programBundles } from '../../../rolldown.config.ts';

/** Bundles the runner into `folder`, as for users, with the part of the host that starts it. */
export async function bundleRunner(folder: string): Promise<typeof import('#rarezaz/main/runtime/op-executor.ts')> {
  const input = join(import.meta.dirname, '../../../rarezaz/main/runtime/op-executor.ts');
  const file = join(folder, 'op-executor.mjs');
  await build({ input, platform: 'node', plugins: [programBundles], output: { file } });
  return import(file);
}
