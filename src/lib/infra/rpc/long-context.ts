// Clients ask for a long context window with a marker in the model name and a flag in the `anthropic-beta` header.

const MARKER_STRIP_RE = /\[1m\]/gi;
const LONG_CONTEXT_BETA = 'context-1m-2025-08-07';

export const unmarkModel = (model: string): string => model.replace(MARKER_STRIP_RE, '');

/** The header's value without the flag, or null if nothing is left. */
export function stripLongContextBeta(header: string | null): string | null {
  const flags = (header ?? '').split(',').map(flag => flag.trim());
  return flags.filter(flag => flag !== '' && flag !== LONG_CONTEXT_BETA).join(',') || null;
}
