import { DiskReserve } from '#infra/storage/disk-reserve.ts';
import { renameSessionByUser } from '#modules/apps/sessions/session-names.ts';
import { deleteSessionByUser } from '#modules/apps/sessions/session-store.ts';
import type { HostContext } from '../context.ts';
import { done, type HandlersOf } from './handlers.ts';
import { PageOperations } from './page-operations.ts';

/** What a running app needs: its sessions, operations and streams. */
export function runtimeHandlers(context: HostContext): HandlersOf<'sessions' | 'runtime' | 'stream'> {
  const { runtime, sessions, runtimeApi, streams, broadcast } = context;
  const userId = runtime.viewer.user.id;
  const reserve = new DiskReserve(runtime.dataDir);
  const operations = new PageOperations();
  return {
    'sessions.list': ({ appId }) => sessions.listSessions(appId),
    'sessions.create': ({ appId }) => sessions.createSession(appId),
    'sessions.rename': async ({ sessionId, name }) => {
      const stored = await renameSessionByUser(userId, sessionId, name);
      if (stored !== null) broadcast('session:named', { sessionId, name: stored });
      return done;
    },
    'sessions.delete': async ({ sessionId }) => {
      await deleteSessionByUser(userId, sessionId);
      sessions.deleteFromService([sessionId]);
      return done;
    },

    'runtime.runOperation': (call, sender) =>
      operations.run(sender, call.operation, () => runtimeApi.runOperation(call)),
    'runtime.saveSessionState': async ({ sessionId, state, isLast }) => {
      if (isLast) reserve.shrinkIfDiskIsFull();
      await runtimeApi.saveSessionState(sessionId, state);
      return done;
    },
    'runtime.uploadFile': upload => runtimeApi.uploadFile(upload),
    'runtime.fetchInvokeOutcomes': ({ sessionId }) => runtimeApi.fetchInvokeOutcomes(sessionId),

    'stream.start': (request, sender) => streams.start(sender, request),
    'stream.cancel': ({ id }) => {
      streams.cancel(id);
      return done;
    },
  };
}
