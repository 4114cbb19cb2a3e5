// Runs a schedule's actions. The real `platform.db.*` operations work on a scratch in-memory database, which is filled
// from the app's rows before the run and copied back after it. The host's own database is never touched.
import { KeyedQueue } from '#base/keyed-queue.ts';
import { ownField } from '#base/records.ts';
import { db } from '#infra/db/db.ts';
import { ensureLocalPlatformSchema } from '#infra/db/local-schema.ts';
import { createLocalSqliteDb } from '#infra/db/local-sqlite.ts';
import { apps, collections, users } from '#infra/db/schema.ts';
import { runWithRequestContext } from '#infra/request-context.ts';
import { applyDeclaredCollections, replaceCopiedRows } from '#modules/apps/collections/installed-rows.ts';
import type { AppScope } from '#modules/apps/collections/registry.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import { parseStoredAppSpec } from '#platform/dsl/loading/load-spec.ts';
import { executeAppBehavior } from '#platform/headless/execute-app-behavior.ts';
import { invokeUnlogged } from '#platform/operations/invoke.ts';
import { checkParams } from '../check-params.ts';
import type { ServiceApp, ServiceState } from '../service-state.ts';

type Rows = ServiceApp['collections'][string];

/** One run per app at a time, or the later copy back would drop the earlier run's writes. */
const runs = new KeyedQueue<ServiceApp>();

/** Resolves to the message of the run's first error, or to null. */
export const executeSchedule = (app: ServiceApp, scheduleId: string, service: ServiceState): Promise<string | null> =>
  runs.run(app, async () => {
    const scratch = createLocalSqliteDb(':memory:');
    try {
      ensureLocalPlatformSchema(scratch);
      return await runWithRequestContext({ db: scratch }, () => execute(app, scheduleId, service));
    } finally {
      scratch.close();
    }
  });

async function execute(app: ServiceApp, scheduleId: string, service: ServiceState): Promise<string | null> {
  const spec = parseStoredAppSpec(app.spec);
  const scope = { tenantId: app.ownerId, appId: app.id };
  await loadRows(scope, spec, app.collections);
  const { errors } = await executeAppBehavior({
    spec,
    ctx: scope,
    actions: spec.schedules?.find(({ id }) => id === scheduleId)?.actions ?? [],
    async invokeOperation(operation, params, context) {
      if (operation.startsWith('platform.db.')) return invokeUnlogged(operation, params, context);
      const scripted = ownField(service.scripts?.operations, operation);
      if (!scripted) throw new Error(`The demo service cannot run ${operation}.`);
      return scripted(checkParams(operation, params), app.id, service);
    },
  });
  for (const { name } of await db.select({ name: collections.name }).from(collections)) {
    app.collections[name] = (await invokeUnlogged('platform.db.query', { collection: name }, scope)) as Rows;
  }
  return errors[0]?.message ?? null;
}

async function loadRows(scope: AppScope, spec: AppSpec, rowsByName: ServiceApp['collections']): Promise<void> {
  const { tenantId: ownerId, appId: id } = scope;
  const now = new Date();
  await db.insert(users).values({ id: ownerId, email: ownerId, createdAt: now });
  await db.insert(apps).values({ id, ownerId, slug: id, name: id, spec, createdAt: now, updatedAt: now });
  // Without the seed rows of these collections, or the app's rows would take over their new ids.
  const declared = Object.entries(spec.data?.collections ?? {}).map(([name, { seed, ...collection }]) => [
    name,
    { ...collection, seed: Object.hasOwn(rowsByName, name) ? [] : seed },
  ]);
  await applyDeclaredCollections(scope, Object.fromEntries(declared));
  await replaceCopiedRows(scope, rowsByName);
}
