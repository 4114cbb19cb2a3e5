/**
 * Builds a JSON error reply; without a code, the body holds only `error`.
 */
export const refuse = (status: number, error: string, code?: string): Response =>
  Response.json({ error, code }, { status });
