import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessage } from '#base/error-message.ts';
import { AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { ignoredFields } from '#platform/dsl/loading/ignored-fields.ts';
import { mimeTypeOf } from '#rarezaz/main/apps/packages.ts';
import { draftVersionId, type ServiceFile, type ServiceState } from './service-state.ts';

const EXAMPLES_FOLDER = join(import.meta.dirname, '..', 'examples');

/** A folder of documents for the service: each `<name>.json`, with the files in `<name>/` as its assets. */
export class Examples {
  readonly #service: ServiceState;
  readonly #folder: string;
  /** The version that was last published of each file, by app id. The app itself may have been edited since. */
  readonly #versions = new Map<string, string>();

  constructor(service: ServiceState, folder = EXAMPLES_FOLDER) {
    this.#service = service;
    this.#folder = folder;
  }

  /** Publishes new and edited documents. An invalid one is reported in one line and skipped. */
  async publish(): Promise<void> {
    const found = new Set<string>();
    for (const name of await listFiles(this.#folder)) {
      if (!name.endsWith('.json')) continue;
      try {
        await this.#publish(join(this.#folder, name), found);
      } catch (error) {
        console.warn(`Skipped ${basename(this.#folder)}/${name}: ${errorMessage(error).replace(/\s+/g, ' ')}`);
      }
    }
  }

  async #publish(path: string, found: Set<string>): Promise<void> {
    // TextDecoder drops the byte order mark that some editors write.
    const document = JSON.parse(new TextDecoder().decode(await readFile(path)));
    const parsed = AppSpecSchema.safeParse(document);
    if (!parsed.success) throw parsed.error;
    const { id } = parsed.data.meta;
    if (found.has(id)) throw new Error(`meta.id: another document already has the id "${id}"`);
    found.add(id);
    const assets = await readAssets(path.slice(0, -'.json'.length));
    const version = draftVersionId({ spec: document, assets });
    if (this.#versions.get(id) === version) return;
    this.#versions.set(id, version);
    for (const line of ignoredFields(document)) console.warn(`${basename(this.#folder)}/${basename(path)}: ${line}`);
    this.#service.addApp(document, { assets, isPublished: true }).updatedAt = (await stat(path)).mtime.toISOString();
  }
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
