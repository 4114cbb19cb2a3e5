// Schemas of all IPC requests. Pages run third-party apps, so every request is validated.
import { z } from 'zod';
import { isPlainRecord } from '#base/records.ts';
import { RAREZAZ_SESSION_MODES, RarezazWindowSchema } from '#platform/dsl/document/rarezaz.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';
import type { HostChannel, HostRequest } from '#rarezaz/shared/api.ts';
import type { HostMenuItem, PopupMenuEntry } from '#rarezaz/shared/integration-model.ts';
import type { StreamRequest } from '#rarezaz/shared/stream-relay.ts';
import { RouteError } from '../errors.ts';

const text = z.string();
const none = z.unknown().transform(() => undefined);
const app = z.object({ appId: text });
const session = z.object({ sessionId: text });
const appSession = z.object({ appId: text, sessionId: text });
const appAndMaybeSession = z.object({ appId: text, sessionId: text.optional() });
const bytes = z.instanceof(Uint8Array);
/** Shallow check only: validating every value would cost more than the call itself. */
const record = z.custom<Readonly<Record<string, unknown>>>(isPlainRecord, 'expected a record');

const runOperation = appAndMaybeSession.extend({
  operation: text,
  params: record.optional(),
  longParams: bytes.optional(),
  origin: z.enum(['user', 'mount']).optional(),
  previewAs: z.union([z.literal('guest'), z.object({ roles: z.array(text) })]).optional(),
  previewSelf: z.object({ ownerRoles: z.array(text).nullable() }).optional(),
});

/** The service validates the remaining fields. */
const stream = z
  .looseObject({ kind: text, req: z.looseObject({ appId: text, sessionId: text.optional() }) })
  .transform(request => request as unknown as StreamRequest);

const menuItem: z.ZodType<HostMenuItem> = z.union([
  z.object({ separator: z.literal(true) }),
  z.object({
    label: text,
    enabled: z.boolean(),
    get items() {
      return z.array(menuItem);
    },
  }),
  z.object({ id: text.optional(), label: text, accelerator: text.optional(), enabled: z.boolean() }),
]);

const integrationModel = z.object({
  window: RarezazWindowSchema.optional(),
  menuBar: z.array(z.object({ label: text, items: z.array(menuItem) })).optional(),
  tray: z.object({ icon: text.optional(), menu: z.array(menuItem).optional(), click: text }).optional(),
  shortcuts: z.array(z.object({ id: text, accelerator: text, scope: z.enum(['window', 'global']) })),
  dockBadge: text,
  sessions: z.enum(RAREZAZ_SESSION_MODES).optional(),
  singleInstance: z.boolean().optional(),
  launchAtLogin: z.boolean().optional(),
  showsWindow: z.array(text).optional(),
});

const popupEntry = z.looseObject({}).transform(entry => entry as unknown as PopupMenuEntry);

const REQUESTS: { readonly [Channel in HostChannel]: z.ZodType<HostRequest<Channel>> } = {
  'host.info': none,
  'apps.list': none,
  'apps.open': appAndMaybeSession,
  'apps.installPackage': z.object({ path: text.optional() }),
  'apps.installSpec': z.object({ spec: z.unknown(), source: z.enum(['package', 'own', 'local']).optional() }),
  'apps.installFromCloud': app.extend({ version: text }),
  'apps.remove': app,
  'apps.reconcile': none,
  'apps.openWindow': appAndMaybeSession.extend({ unlessOld: z.boolean().optional() }),
  'apps.running': none,
  'apps.createLauncher': app,
  'apps.removeLauncher': app,
  'updates.check': none,
  'sessions.list': app,
  'sessions.create': app,
  'sessions.rename': session.extend({ name: text }),
  'sessions.delete': session,
  'runtime.runOperation': runOperation,
  'runtime.saveSessionState': session.extend({
    state: z.union([bytes, record as z.ZodType<SessionState>]),
    isLast: z.boolean().optional(),
  }),
  'runtime.uploadFile': app.extend({ name: text, mimeType: text.nullable(), bytes }),
  'runtime.fetchInvokeOutcomes': session,
  'stream.start': stream,
  'stream.cancel': z.object({ id: text }),
  'cloud.setToken': z.object({ token: text }),
  'cloud.logout': none,
  'cloud.status': none,
  'cloud.login': none,
  'cloud.me': none,
  'cloud.apps.list': none,
  'cloud.tierAccess': none,
  'cloud.apps.create': z.looseObject({ target: z.enum(['rarezaz', 'web']).optional() }),
  'cloud.request': z.object({
    method: text,
    path: text,
    headers: z.array(z.tuple([text, text])),
    body: bytes.nullable(),
  }),
  'builder.open': appAndMaybeSession,
  'builder.previewSpec': app.extend({ spec: z.unknown(), mayAsk: z.boolean().optional() }),
  'builder.syncFromCloud': app,
  'builder.answer': z.looseObject({
    appId: text,
    sessionId: text,
    questionId: text,
    answers: z.record(text, text),
  }),
  'builder.turnState': appSession,
  'builder.tokenUsage': appSession,
  'builder.sessions.list': app,
  'builder.sessions.create': app,
  'rarezaz.apply': app.extend({ model: integrationModel }),
  // A dropped file that has no local path arrives as an empty string.
  'rarezaz.grantPaths': app.extend({
    paths: z.array(z.unknown()).transform(paths => paths.filter(path => typeof path === 'string' && path !== '')),
  }) as z.ZodType<HostRequest<'rarezaz.grantPaths'>>,
  'rarezaz.popupMenu': z.object({ items: z.array(popupEntry).catch([]) }),
  'shell.openExternal': z.object({ url: text }),
  'updater.state': none,
  'updater.check': none,
  'updater.install': none,
  'updater.openWindow': none,
  'updater.moveToApplications': z.object({ confirmed: z.boolean().optional() }).optional(),
};

export function parseRequest<Channel extends HostChannel>(channel: Channel, request: unknown): HostRequest<Channel> {
  const { success, data, error } = REQUESTS[channel].safeParse(request);
  if (success) return data as HostRequest<Channel>;
  const problems = error.issues.map(({ path, message }) => [...path, message].join(': '));
  throw new RouteError(`${channel}: ${problems.join('; ')}`, 400, 'invalid_request');
}
