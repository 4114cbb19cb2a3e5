import type { RuntimeStore } from '#platform/runtime/state/store.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';

/** The state is saved this long after its last change. */
export const STATE_SAVE_DEBOUNCE_MS = 2000;
/** The longest that a change stays unsaved while further changes keep arriving. */
export const STATE_SAVE_MAX_DELAY_MS = 10_000;

export interface StateSaver {
  /** Saves pending changes now, with `keepalive` so that the request survives page unload. */
  flush(): void;
  /** Flushes and unsubscribes. */
  stop(): void;
}

export type SaveState = (state: SessionState, options: { keepalive: boolean }) => Promise<void>;

/** Saves a store's session state after changes, debounced. */
export function startStateSaver(store: RuntimeStore, save: SaveState): StateSaver {
  let unsaved: { state: SessionState; since: number } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function saveNow({ keepalive }: { keepalive: boolean }): void {
    clearTimeout(timer);
    if (!unsaved) return;
    const { state } = unsaved;
    unsaved = undefined;
    save(state, { keepalive }).catch(error => console.error('[kivo] state save failed:', error));
  }

  const unsubscribe = store.subscribe(({ state }, previous) => {
    if (state === previous.state) return;
    const now = performance.now();
    unsaved = { state, since: unsaved?.since ?? now };
    const delay = Math.min(STATE_SAVE_DEBOUNCE_MS, unsaved.since + STATE_SAVE_MAX_DELAY_MS - now);
    clearTimeout(timer);
    if (delay > 0) timer = setTimeout(() => saveNow({ keepalive: false }), delay);
    else saveNow({ keepalive: false });
  });

  const flush = () => saveNow({ keepalive: true });
  return {
    flush,
    stop() {
      unsubscribe();
      flush();
    },
  };
}
