// The types and helpers that route handlers are written with.
import { Readable } from 'node:stream';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import type { Scripts, ServiceApp, ServiceFile, ServiceState } from './service-state.ts';
import type { Turn } from './turn.ts';

/** A parsed request. */
export interface ServiceCall {
  readonly method: string;
  readonly url: URL;
  readonly headers: Headers;
  readonly body: Buffer;
  /** The bearer token, or an empty string. */
  readonly token: string;
  readonly user: CloudUser | undefined;
  /** The named path segments, decoded. */
  readonly params: Readonly<Record<string, string>>;
  readonly query: Readonly<Record<string, string>>;
  json<T>(): T;
}

/** A plain object is sent as JSON. */
export type Answer = Response | object | Promise<Response | object>;
export type Handler = (call: ServiceCall, service: ServiceState) => Answer;

/** Handlers by method and `URLPattern` path, as in "GET /api/apps/:appId/data". */
export type Routes = Readonly<Record<string, Handler>>;

export const refuse = (status: number, error: string, code?: string): Response =>
  Response.json({ error, code }, { status });

export const signedIn =
  (handler: Handler): Handler =>
  (call, service) =>
    call.user ? handler(call, service) : refuse(401, 'Sign in first', 'unauthorized');

/** For routes that only the owner of the app named by `appId`, in the path or the query, may use. */
export const withOwnApp = (handler: (app: ServiceApp, call: ServiceCall, service: ServiceState) => Answer): Handler =>
  signedIn((call, service) => {
    const app = service.apps.get(call.params.appId ?? call.query.appId ?? '');
    return app && app.ownerId === call.user?.id ? handler(app, call, service) : refuse(404, 'App not found');
  });

export const refuseWithoutAi = (): Response =>
  refuse(501, 'The demo service has no AI. Set KIVO_CLOUD_URL to use a real Kivo service.', 'no_ai');

/** For routes that need a model. They are refused unless the service was started with scripted answers. */
export const withScripts = (handler: (scripts: Scripts, call: ServiceCall, service: ServiceState) => Answer): Handler =>
  signedIn((call, service) => (service.scripts ? handler(service.scripts, call, service) : refuseWithoutAi()));

export const fileResponse = (file: ServiceFile | undefined): Response =>
  file ? new Response(file.bytes, { headers: { 'content-type': file.mimeType } }) : refuse(404, 'File not found');

/** Streams a turn's events after `fromSeq` as server-sent events. */
export function turnResponse(turn: Turn | undefined, fromSeq = -1): Response {
  if (!turn) return refuse(404, 'There is no such turn');
  return new Response(Readable.toWeb(Readable.from(turn.follow(fromSeq))) as ReadableStream<Uint8Array>, {
    headers: { 'content-type': 'text/event-stream' },
  });
}

/** A page for the user's browser. */
export const page = (body: string): Response =>
  new Response(
    `<!doctype html><html lang="en"><meta name="color-scheme" content="light dark"><title>Kivo demo service</title>
    <body style="font: 16px/1.5 system-ui; max-width: 36rem; margin: 4rem auto"><h1>Kivo demo service</h1>${body}`,
    { headers: { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store' } },
  );
