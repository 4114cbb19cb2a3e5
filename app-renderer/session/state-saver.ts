import type { RuntimeStore } from '#platform/runtime/state/store.ts';
import type { SessionState } from '#platform/runtime/transport/transport.ts';

/** The state is saved this long after its last change. */
export const STATE_SAVE_DEBOUNCE_MS = 2000;
/** But no later than this after the first change that is not saved yet. */
export const STATE_SAVE_MAX_DELAY_MS = 10_000;

export interface StateSaver {
  /** Saves what is not saved yet, in a way that outlives the page. */
  flush(): void;
  /** Does the same for the last time. */
  stop(): void;
}

export type SaveState = (state: SessionState, options: { keepalive: boolean }) => Promise<void>;

/** Saves the session state of a store while it changes. */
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
