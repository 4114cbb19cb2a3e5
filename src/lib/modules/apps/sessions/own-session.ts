import { and, eq, type SQL } from 'drizzle-orm';
import { sessions } from '#infra/db/schema.ts';

/** Selects one session of one tenant. */
export const ownSession = (tenantId: string, sessionId: string): SQL | undefined =>
  and(eq(sessions.ownerId, tenantId), eq(sessions.id, sessionId));
