import { repeatEvery } from '#base/repeat-every.ts';
import { isAboveApp, isEditableTarget, keyComboFromEvent } from './key-combo.ts';

/** How a page runs an app. Previews disable key bindings, and static ones also ticks. */
export type RuntimeMode = 'app' | 'builder-preview' | 'static-preview';

export interface TickRegistration {
  /** One live tick for each id: a new one replaces the old. */
  id: string;
  intervalMs: number;
  fire: () => void;
}

export interface KeyRegistration {
  id: string;
  event: 'keydown' | 'keyup';
  /** In the form that `normalizeKeyCombo` returns. */
  keyCombo: string;
  fire: (event: KeyboardEvent) => void;
  /** Whether it also fires on key repeat. */
  allowRepeat: boolean;
  /** Ignore keys that are typed into a field. */
  ignoreEditable: boolean;
  /** Also keeps the key from the focused control, unless that is a field. */
  preventDefault: boolean;
}

/** A page's ticks and key bindings. Both register functions return the unregister function. */
export interface Scheduler {
  registerTick(tick: TickRegistration): () => void;
  /** Only the latest binding of a combination gets the event, even if it ignores it. */
  registerKey(binding: KeyRegistration): () => void;
  pauseTicks(): void;
  resumeTicks(): void;
  dispose(): void;
}

const noop = () => {};

export const INERT_SCHEDULER: Scheduler = {
  registerTick: () => noop,
  registerKey: () => noop,
  pauseTicks: noop,
  resumeTicks: noop,
  dispose: noop,
};

/** Shorter periods run on animation frames, for games and animations. */
const SHORTEST_TIMER_MS = 1000;

export function createScheduler(mode: RuntimeMode): Scheduler {
  if (mode === 'static-preview') return INERT_SCHEDULER;

  const ticks = new Map<string, { readonly tick: TickRegistration; stop: () => void }>();
  const bindings = { keydown: new Map<string, KeyRegistration[]>(), keyup: new Map<string, KeyRegistration[]>() };
  let paused = false;
  let listening: AbortController | undefined;

  function pauseTicks(): void {
    paused = true;
    for (const { stop } of ticks.values()) stop();
  }

  function resumeTicks(): void {
    if (!paused) return;
    paused = false;
    for (const entry of ticks.values()) entry.stop = startTick(entry.tick);
  }

  const followVisibility = () => (document.hidden ? pauseTicks() : resumeTicks());

  function deliverKey(event: KeyboardEvent): void {
    const binding = bindings[event.type as KeyRegistration['event']].get(keyComboFromEvent(event))?.at(-1);
    if (!binding || isAboveApp(event.target)) return;
    if (binding.ignoreEditable && isEditableTarget(event.target)) return;
    // Also on key repeat: the focused button would otherwise be pressed when a held Space is released.
    if (binding.preventDefault) {
      event.preventDefault();
      event.stopPropagation();
    }
    if (event.type === 'keydown' && event.repeat && !binding.allowRepeat) return;
    guarded(`key binding '${binding.id}'`, () => binding.fire(event));
  }

  /** In the capture phase: a control has the focus since the last click, but the arrow keys may steer a game. */
  function deliverBeforeControl(event: KeyboardEvent): void {
    if (!isEditableTarget(event.target)) deliverKey(event);
  }

  /** A field comes first: Escape closes the list of a Combobox before the modal around it. */
  function deliverAfterField(event: KeyboardEvent): void {
    if (isEditableTarget(event.target)) deliverKey(event);
  }

  /** Deferred until the first registration, so that a scheduler from a discarded render leaks no listeners. */
  function listen(): void {
    if (listening) return;
    listening = new AbortController();
    const { signal } = listening;
    document.addEventListener('visibilitychange', followVisibility, { signal });
    if (document.hidden) pauseTicks();
    if (mode !== 'app') return;
    for (const type of ['keydown', 'keyup'] as const) {
      window.addEventListener(type, deliverBeforeControl, { signal, capture: true });
      window.addEventListener(type, deliverAfterField, { signal });
    }
  }

  return {
    pauseTicks,
    resumeTicks,

    registerTick(tick) {
      listen();
      ticks.get(tick.id)?.stop();
      const entry = { tick, stop: paused ? noop : startTick(tick) };
      ticks.set(tick.id, entry);
      return () => {
        if (ticks.get(tick.id) !== entry) return;
        entry.stop();
        ticks.delete(tick.id);
      };
    },

    registerKey(binding) {
      if (mode !== 'app') return noop;
      listen();
      const combos = bindings[binding.event];
      combos.set(binding.keyCombo, [...(combos.get(binding.keyCombo) ?? []), binding]);
      return () => {
        const others = combos.get(binding.keyCombo)?.filter(each => each !== binding);
        combos.set(binding.keyCombo, others ?? []);
      };
    },

    dispose() {
      pauseTicks();
      paused = false;
      ticks.clear();
      bindings.keydown.clear();
      bindings.keyup.clear();
      listening?.abort();
      listening = undefined;
    },
  };
}

function startTick({ id, intervalMs, fire }: TickRegistration): () => void {
  const run = () => guarded(`tick '${id}'`, fire);
  if (intervalMs >= SHORTEST_TIMER_MS) return repeatEvery(intervalMs, run);
  let dueAt: number | undefined;
  let frame = requestAnimationFrame(function onFrame(time) {
    // Request the next frame first, so that a tick that stops itself cancels it.
    frame = requestAnimationFrame(onFrame);
    dueAt ??= time;
    if (time < dueAt) return;
    // Count from when the tick was due, not from this later frame: a game would run slow. Missed ticks are dropped.
    dueAt = time + intervalMs - ((time - dueAt) % intervalMs);
    run();
  });
  return () => cancelAnimationFrame(frame);
}

function guarded(label: string, run: () => void): void {
  try {
    run();
  } catch (error) {
    console.error(`[kivo] ${label} threw:`, error);
  }
}
