/** Resolves to `fallback` if `work` takes longer than `timeoutMs`. The work itself is not cancelled. */
export async function withTimeout<T, Fallback>(
  timeoutMs: number,
  work: Promise<T>,
  fallback: Fallback,
): Promise<T | Fallback> {
  const timeout = Promise.withResolvers<Fallback>();
  const timer = setTimeout(() => timeout.resolve(fallback), timeoutMs);
  try {
    return await Promise.race([work, timeout.promise]);
  } finally {
    clearTimeout(timer);
  }
}
