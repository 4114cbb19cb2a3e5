import { dbInsert } from '#platform/operations/platform/db/db.ts';
import { AppStore } from '#rarezaz/main/apps/apps.ts';
import { bootRarezazRuntime } from '#rarezaz/main/runtime/runtime.ts';

interface AppDocument {
  readonly meta: { readonly id: string };
  readonly data: { readonly collections: Readonly<Record<string, { readonly seed?: Record<string, unknown>[] }>> };
}

const unavailable = (): never => {
  throw new Error('there is no host yet');
};

/** Installs apps for a host that is yet to start, new ones with the rows that their documents begin with. */
export async function installApps(documents: readonly AppDocument[]): Promise<void> {
  const runtime = await bootRarezazRuntime(
    { getPath: unavailable, startChildProcess: unavailable },
    { dispatchPlatformOp: unavailable, nameSessionText: unavailable },
  );
  const store = new AppStore(runtime);
  for (const spec of documents) {
    const appId = spec.meta.id;
    const isNew = (await store.get(appId)) === null;
    await store.installSpec({ spec, source: 'own' });
    if (!isNew) continue;
    for (const [collection, { seed: rows }] of Object.entries(spec.data.collections)) {
      if (rows) await dbInsert.handler({ collection, rows }, { tenantId: store.tenantId, appId });
    }
  }
  await runtime.close();
}
