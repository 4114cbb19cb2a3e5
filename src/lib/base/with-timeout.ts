/** What the work gives within that time, else `late`. The work goes on all the same. */
export async function within<T, Late>(milliseconds: number, work: Promise<T>, late: Late): Promise<T | Late> {
  const patience = Promise.withResolvers<Late>();
  const timer = setTimeout(() => patience.resolve(late), milliseconds);
  try {
    return await Promise.race([work, patience.promise]);
  } finally {
    clearTimeout(timer);
  }
}
