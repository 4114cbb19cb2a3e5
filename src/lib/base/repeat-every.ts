/** Timers fire at once for a longer delay, which is 24.8 days. */
const MAX_DELAY_MS = 2 ** 31 - 1;

/** Like `setInterval`, but also for longer periods. Returns the function that ends it. */
export function repeatEvery(periodMs: number, run: () => void): () => void {
  const steps = Math.ceil(periodMs / MAX_DELAY_MS);
  let step = 0;
  const timer = setInterval(() => {
    step = (step + 1) % steps;
    if (step === 0) run();
  }, periodMs / steps);
  return () => clearInterval(timer);
}
