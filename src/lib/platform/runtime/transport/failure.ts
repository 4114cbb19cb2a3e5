export interface Failure {
  message: string;
  status?: number;
  code?: string;
}

/** Normalizes any thrown value. Only responses from the host have a status. */
export function failureOf(thrown: unknown): Failure {
  const { message, status, code } = (thrown ?? {}) as Record<string, unknown>;
  return {
    message: typeof message === 'string' ? message : String(thrown),
    ...(typeof status === 'number' && { status }),
    ...(typeof code === 'string' && { code }),
  };
}

export const isAbort = (thrown: unknown): boolean => thrown instanceof Error && thrown.name === 'AbortError';
