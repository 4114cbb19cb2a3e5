import type { Json } from '../sandbox/runner-messages.ts';
import { readBounded } from './json-text.ts';
import type { OpFacade } from './op-executor.ts';

/** Serves a body's call to the host, text in and text out. Whatever goes wrong becomes an answer. */
export async function answerCall(facade: OpFacade, method: string, params: Json | undefined): Promise<Json> {
  try {
    return JSON.stringify(await facade.dispatch(method, readBounded(params)));
  } catch (error) {
    return JSON.stringify({ ok: false, error: (error as Error).message });
  }
}
