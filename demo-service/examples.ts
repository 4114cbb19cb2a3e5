import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessage } from '#base/error-message.ts';
import { AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { mimeTypeOf } from '#rarezaz/main/apps/packages.ts';
import type { ServiceFile, ServiceState } from './service-state.ts';

const EXAMPLES_FOLDER = join(import.meta.dirname, '..', 'examples');

/**
 * Publishes every `<name>.json` in the folder, with the files in `<name>/` as its assets. An invalid document is
 * reported in one line and skipped.
 */
export async function publishExamples(service: ServiceState, folder = EXAMPLES_FOLDER): Promise<void> {
  for (const name of await listFiles(folder)) {
    if (!name.endsWith('.json')) continue;
    try {
      await publishExample(service, join(folder, name));
    } catch (error) {
      console.warn(`Skipped ${basename(folder)}/${name}: ${errorMessage(error).replace(/\s+/g, ' ')}`);
    }
  }
}

async function publishExample(service: ServiceState, path: string): Promise<void> {
  // TextDecoder drops the byte order mark that some editors write.
  const document = JSON.parse(new TextDecoder().decode(await readFile(path)));
  const parsed = AppSpecSchema.safeParse(document);
  if (!parsed.success) throw parsed.error;
  const { id } = parsed.data.meta;
  if (service.apps.has(id)) throw new Error(`meta.id: another document already has the id "${id}"`);
  const assets = await readAssets(path.slice(0, -'.json'.length));
  service.addApp(document, { assets, isPublished: true }).updatedAt = (await stat(path)).mtime.toISOString();
}

async function readAssets(folder: string): Promise<Map<string, ServiceFile>> {
  const assets = new Map<string, ServiceFile>();
  for (const name of await listFiles(folder)) {
    assets.set(name, { bytes: await readFile(join(folder, name)), mimeType: mimeTypeOf(name) });
  }
  return assets;
}

/** The sorted names of the visible files. A missing folder has none. */
async function listFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  return entries.flatMap(entry => (entry.isDirectory() || entry.name.startsWith('.') ? [] : entry.name)).sort();
}
