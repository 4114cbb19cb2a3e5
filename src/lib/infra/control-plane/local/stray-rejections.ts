let watching = false;

/**
 * A body that forgets an `await` leaves a rejection that nobody handles, which ends a process. Rejections of contexts
 * are let go, unseen, since looking at what a body threw can run its code. The process's own are raised as ever, unless
 * somebody else listens for them.
 */
export function ignoreRejectionsOfContexts(): void {
  if (watching) return;
  watching = true;
  process.on('unhandledRejection', (reason, promise) => {
    const isOwn = Object.getPrototypeOf(promise) === Promise.prototype;
    if (isOwn && process.listenerCount('unhandledRejection') === 1) throw reason;
  });
}
