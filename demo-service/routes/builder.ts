import { randomUUID } from 'node:crypto';
import { EMPTY_TOKEN_STATS } from '#rarezaz/shared/builder.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { type Routes, signedIn, turnResponse, withOwnApp, withScripts } from '../http.ts';
import { builderTurnKey } from '../service-state.ts';

export const BUILDER_ROUTES: Routes = {
  'POST /api/build/invoke': withScripts((scripts, call, service) => {
    const request = call.json<BuilderInvokeRequest>();
    const key = builderTurnKey(request.appId, request.sessionId);
    return turnResponse(service.startTurn(key, scripts.builder(request, service)));
  }),
  'GET /api/build/subscribe': signedIn(({ query: { appId = '', sessionId = '', fromSeq = '-1' } }, { turns }) =>
    turnResponse(turns.get(builderTurnKey(appId, sessionId)), Number(fromSeq)),
  ),
  'POST /api/build/invoke/answer': withScripts(() => ({ ok: true })),
  'GET /api/build/turn-state': withOwnApp(({ id }, { query: { sessionId = '' } }, { turns }) => ({
    live: turns.get(builderTurnKey(id, sessionId))?.isLive ?? false,
    messages: [],
  })),
  'GET /api/build/token-usage': withOwnApp(() => EMPTY_TOKEN_STATS),
  'GET /api/apps/:appId/sessions': withOwnApp(({ builderSessions }) => ({ sessions: builderSessions })),
  'POST /api/apps/:appId/sessions': withOwnApp(({ builderSessions }) => {
    const session = { id: randomUUID(), name: null };
    builderSessions.unshift(session);
    return { session };
  }),
};
