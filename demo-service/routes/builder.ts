/*
 * Runs the Builder's side of an app: its turns, its questions and its sessions. An invoke starts a
 * turn under a key of app and session, a subscribe follows it, and an answer reaches the waiting
 * turn through the transcript that both share. Turn state and token usage are read from that same
 * transcript.
 */
import { randomUUID } from 'node:crypto';
import type { BuilderAnswer } from '#rarezaz/shared/api.ts';
import type { BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import { type Routes, refuse, signedIn, turnResponse, withOwnApp, withScripts } from '../http.ts';
import { builderTurnKey } from '../service-state.ts';

export const BUILDER_ROUTES: Routes = {
  'POST /api/build/invoke': withScripts((scripts, call, service) => {
    const request = call.json<BuilderInvokeRequest>();
    const { appId, sessionId, prompt } = request;
    // The events pass through the transcript on their way to the turn. The scripted Builder reads
    // its earlier tool calls from there to decide what comes next.
    const events = service.builderTranscript(appId, sessionId).record(prompt, scripts.builder(request, service));
    return turnResponse(service.startTurn(builderTurnKey(appId, sessionId), events));
  }),
  'GET /api/build/subscribe': signedIn(({ query: { appId = '', sessionId = '', fromSeq = '-1' } }, { turns }) =>
    turnResponse(turns.get(builderTurnKey(appId, sessionId)), Number(fromSeq)),
  ),
  'POST /api/build/invoke/answer': withScripts((_, call, service) => {
    const { appId, sessionId, questionId, answers } = call.json<BuilderAnswer>();
    // A falsy result means that no open question has this id, which the client gets as a 409.
    const isOpen = service.builderTranscript(appId, sessionId).answer(questionId, answers);
    return isOpen ? { ok: true } : refuse(409, 'The Builder is no longer waiting for this answer');
  }),
  'GET /api/build/turn-state': withOwnApp(({ id }, { query: { sessionId = '' } }, service) => ({
    live: service.turns.get(builderTurnKey(id, sessionId))?.isLive ?? false,
    messages: service.builderTranscript(id, sessionId).messages,
  })),
  'GET /api/build/token-usage': withOwnApp(
    ({ id }, { query: { sessionId = '' } }, service) => service.builderTranscript(id, sessionId).tokenStats,
  ),
  'GET /api/apps/:appId/sessions': withOwnApp(({ builderSessions }) => ({ sessions: builderSessions })),
  'POST /api/apps/:appId/sessions': withOwnApp(({ builderSessions }) => {
    // The name stays null until the scripted interview sets it to the app's title.
    const session = { id: randomUUID(), name: null };
    // Added at the front because the spec route hands out the first session as the current one.
    builderSessions.unshift(session);
    return { session };
  }),
};
