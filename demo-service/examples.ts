import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { errorMessage } from '#base/error-message.ts';
import { isValidAssetName } from '#modules/apps/assets/service.ts';
import { checkSpecAgainstHost } from '#platform/dsl/compatibility/compatibility.ts';
import { type AppSpec, AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { authorHints } from '#platform/dsl/loading/author-hints.ts';
import { validateOperationBody } from '#platform/operations/operation-body.ts';
import { mimeTypeOf } from '#rarezaz/main/apps/packages.ts';
import { draftVersionId, type ServiceFile, type ServiceState } from './service-state.ts';

/** The examples, and the folder for people's own apps, which Git and all checks ignore. */
export const APP_FOLDERS = ['examples', 'my-apps'].map(name => join(import.meta.dirname, '..', name));

/** Folders of documents for the service: each `<name>.json`, with the files in `<name>/` as its assets. */
export class Examples {
  readonly #service: ServiceState;
  readonly #folders: readonly string[];
  /** The version that was last published of each file, by app id. The app itself may have been edited since. */
  readonly #versions = new Map<string, string>();

  constructor(service: ServiceState, ...folders: readonly string[]) {
    this.#service = service;
    this.#folders = folders;
  }

  /** Publishes new and edited documents. An invalid one is reported in one line and skipped. */
  async publish(): Promise<void> {
    const fileById = new Map<string, string>();
    for (const folder of this.#folders) {
      const names = await listFiles(folder).catch(error => {
        console.warn(`The demo service offers no apps from ${basename(folder)}/: ${errorMessage(error)}`);
        return [];
      });
      for (const name of names) {
        if (!name.endsWith('.json')) continue;
        const file = `${basename(folder)}/${name}`;
        try {
          await this.#publish(join(folder, name), file, fileById);
        } catch (error) {
          console.warn(`Skipped ${file}: ${errorMessage(error).replace(/\s+/g, ' ')}`);
        }
      }
    }
  }

  async #publish(path: string, file: string, fileById: Map<string, string>): Promise<void> {
    // TextDecoder drops the byte order mark that some editors write.
    const document = JSON.parse(new TextDecoder().decode(await readFile(path)));
    const parsed = AppSpecSchema.safeParse(document);
    if (!parsed.success) throw parsed.error;
    const { id } = parsed.data.meta;
    const other = fileById.get(id);
    if (other !== undefined) throw new Error(`meta.id: ${other} already has the id "${id}"`);
    fileById.set(id, file);
    const assets = await readAssets(path.slice(0, -'.json'.length));
    const mistakes = () => findMistakes(document, parsed.data, assets);
    if (!checkSpecAgainstHost(document).report.ok) {
      throw new Error(mistakes().join('; ') || 'it needs a newer version of Kivo Rarezaz');
    }
    const version = draftVersionId({ spec: document, assets });
    if (this.#versions.get(id) === version) return;
    this.#versions.set(id, version);
    for (const line of mistakes()) console.warn(`${file}: ${line}`);
    this.#service.addApp(document, { assets, isPublished: true }).updatedAt = (await stat(path)).mtime.toISOString();
  }
}

/** One line for each mistake in a valid document. */
function findMistakes(document: unknown, { operations = {} }: AppSpec, assets: ReadonlyMap<string, unknown>): string[] {
  const bodies = Object.entries(operations).flatMap(([name, { body }]) => {
    const check = validateOperationBody(body);
    return check.ok ? [] : `operations.${name}.body is no "async (params, ctx) => { … }" that can run: ${check.error}`;
  });
  return [...authorHints(document, [...assets.keys()]), ...bodies];
}

async function readAssets(folder: string): Promise<Map<string, ServiceFile>> {
  const assets = new Map<string, ServiceFile>();
  const names = await listFiles(folder).catch(error => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  for (const name of names) {
    if (!isValidAssetName(name)) {
      throw new Error(`the name "${name}" may only have ASCII letters, digits and ".", "_", "+", "-"`);
    }
    assets.set(name, { bytes: await readFile(join(folder, name)), mimeType: mimeTypeOf(name) });
  }
  return assets;
}

/** The sorted names of the visible files. */
async function listFiles(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.flatMap(entry => (entry.isDirectory() || entry.name.startsWith('.') ? [] : entry.name)).sort();
}
