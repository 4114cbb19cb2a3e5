import { makeDebug } from '#infra/debug.ts';

/** The debug log of the whole gateway. Tokens go through `redact` first, and provider keys never appear. */
export const debug = makeDebug('llm-proxy');
