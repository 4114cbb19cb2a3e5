let watching = false;

/**
 * A body that forgets an `await` causes an unhandled rejection, which would crash the process. Rejections from `vm`
 * contexts are ignored without being inspected, since that could run the body's code. The process's own rejections are
 * rethrown as usual, unless there is another listener.
 */
export function ignoreRejectionsOfContexts(): void {
  if (watching) return;
  watching = true;
  process.on('unhandledRejection', (reason, promise) => {
    const isOwn = Object.getPrototypeOf(promise) === Promise.prototype;
    if (isOwn && process.listenerCount('unhandledRejection') === 1) throw reason;
  });
}
