/*
 * Starts and follows agent turns and serves what agents left behind in a session. An invoke starts
 * a turn under a key made of app, session and agent, and a subscribe that names the same three
 * values picks that turn up again. Outcomes and chats come from the service's per-session maps.
 */
import type { DeviceAgentInvoke } from '#rarezaz/main/cloud/stream-endpoints.ts';
import { type Routes, refuse, signedIn, turnResponse, withScripts } from '../http.ts';

/**
 * The invoke body and the subscribe query both go through this function, so a reconnecting client
 * reaches the turn that its invoke started.
 */
const turnKey = ({ appId, sessionId, agentName }: { appId?: string; sessionId?: string; agentName?: string }) =>
  `agent ${appId} ${sessionId} ${agentName}`;

export const AGENT_ROUTES: Routes = {
  'POST /api/agent/invoke': withScripts((scripts, call, service) => {
    const request = call.json<DeviceAgentInvoke>();
    return turnResponse(service.startTurn(turnKey(request), scripts.agent(request, service)));
  }),
  'GET /api/agent/subscribe': signedIn(({ query }, { turns }) =>
    turnResponse(turns.get(turnKey(query)), Number(query.fromSeq ?? -1)),
  ),
  'POST /api/agent/tool-result': signedIn(() => ({ delivered: true })),
  'GET /api/agent/outcome': signedIn(({ query: { sessionId = '' } }, { outcomes }) => ({
    outcomes: outcomes.get(sessionId) ?? [],
  })),
  'GET /api/rarezaz/sessions/:sessionId/agent-messages': signedIn(
    ({ params: { sessionId = '' } }, { transcripts }) => ({
      agents: transcripts.get(sessionId) ?? {},
    }),
  ),
  'DELETE /api/rarezaz/sessions/:sessionId': signedIn(({ params: { sessionId = '' } }, { transcripts, outcomes }) => {
    // The array makes both deletes run. With `||`, a deleted transcript would end the expression
    // and leave the outcomes behind.
    const wasKnown = [transcripts.delete(sessionId), outcomes.delete(sessionId)].includes(true);
    return wasKnown ? { ok: true } : refuse(404, 'Session not found');
  }),
};
