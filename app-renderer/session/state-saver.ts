import type { RuntimeStore } from '#platform/runtime/state/store.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';

/** The state is saved this long after its last change. */
export const STATE_SAVE_DEBOUNCE_MS = 2000;
/** The longest that a change stays unsaved while further changes keep arriving. */
export const STATE_SAVE_MAX_DELAY_MS = 10_000;
/** A state that could not be saved, such as on a full disk, is saved again after this long. */
export const STATE_SAVE_RETRY_MS = 5000;

export interface StateSaver {
  /** Saves pending changes now. Never rejects. */
  save(): Promise<void>;
  /** Saves pending changes now, with `keepalive` so that the request survives page unload. */
  flush(): void;
  /** Flushes and unsubscribes. */
  stop(): void;
}

/** Whether a save failed because the session has been deleted, for example in another window. */
export const isSessionGone = (error: unknown): boolean => failureOf(error).status === 404;

export type SaveState = (state: SessionState, options: { keepalive: boolean }) => Promise<void>;

/** Saves a store's session state after changes, debounced. `onResult` is told the error of each save, or null. */
export function startStateSaver(
  store: RuntimeStore,
  save: SaveState,
  onResult: (error: unknown) => void = () => {},
): StateSaver {
  /** The time of the first change that no save includes yet. */
  let unsavedSince: number | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Whether a save is under way that may still fail on a full disk, where only a flush succeeds. */
  let mayFail = false;
  let isStopped = false;

  async function saveNow(keepalive: boolean): Promise<void> {
    clearTimeout(timer);
    if (unsavedSince === undefined && !(keepalive && mayFail)) return;
    unsavedSince = undefined;
    mayFail = !keepalive;
    try {
      await save(store.getState().state, { keepalive });
      onResult(null);
    } catch (error) {
      onResult(error);
      if (isSessionGone(error)) return;
      console.error('[kivo] state save failed:', error);
      // Unless a newer change has already scheduled a save.
      if (unsavedSince === undefined && !isStopped) saveWithin(STATE_SAVE_RETRY_MS);
    } finally {
      mayFail = false;
    }
  }

  function saveWithin(delay: number): void {
    const now = performance.now();
    unsavedSince ??= now;
    clearTimeout(timer);
    timer = setTimeout(saveNow, Math.min(delay, unsavedSince + STATE_SAVE_MAX_DELAY_MS - now), false);
  }

  const unsubscribe = store.subscribe(({ state }, previous) => {
    if (state !== previous.state) saveWithin(STATE_SAVE_DEBOUNCE_MS);
  });

  const flush = () => void saveNow(true);
  return {
    save: () => saveNow(false),
    flush,
    stop() {
      unsubscribe();
      flush();
      isStopped = true;
    },
  };
}
