import { isEditableTarget, keyComboFromEvent } from './key-combo.ts';

/** How a page runs an app. Previews switch off part of its life. */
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
  /** As `normalizeKeyCombo` writes it. */
  keyCombo: string;
  fire: (event: KeyboardEvent) => void;
  /** Whether it also fires while the key is held. */
  allowRepeat: boolean;
  /** Leaves keys alone that are typed into a field. */
  ignoreEditable: boolean;
  preventDefault: boolean;
}

/** A page's periodic triggers and key bindings. Both register functions answer the function that unregisters. */
export interface Scheduler {
  registerTick(tick: TickRegistration): () => void;
  /** Of several bindings of one combination only the last one counts, also when it declines the event. */
  registerKey(binding: KeyRegistration): () => void;
  pauseTicks(): void;
  resumeTicks(): void;
  dispose(): void;
}

const nothing = () => {};

export const INERT_SCHEDULER: Scheduler = {
  registerTick: () => nothing,
  registerKey: () => nothing,
  pauseTicks: nothing,
  resumeTicks: nothing,
  dispose: nothing,
};

/** Shorter periods run on animation frames, for games and animations. */
const SHORTEST_TIMER_MS = 1000;

export function createScheduler(mode: RuntimeMode): Scheduler {
  if (mode === 'static-preview') return INERT_SCHEDULER;

  const ticks = new Map<string, { readonly tick: TickRegistration; stop: () => void }>();
  const bindings = { keydown: new Map<string, KeyRegistration[]>(), keyup: new Map<string, KeyRegistration[]>() };
  let paused = false;
  let listening = false;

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
    if (!binding) return;
    if (event.type === 'keydown' && event.repeat && !binding.allowRepeat) return;
    if (binding.ignoreEditable && isEditableTarget(event.target)) return;
    if (binding.preventDefault) event.preventDefault();
    guarded(`key binding '${binding.id}'`, () => binding.fire(event));
  }

  /** Waits for the first registration: a scheduler made for a drawing that is thrown away leaves nothing behind. */
  function listen(): void {
    if (listening) return;
    listening = true;
    document.addEventListener('visibilitychange', followVisibility);
    if (document.hidden) pauseTicks();
    if (mode !== 'app') return;
    window.addEventListener('keydown', deliverKey);
    window.addEventListener('keyup', deliverKey);
  }

  return {
    pauseTicks,
    resumeTicks,

    registerTick(tick) {
      listen();
      ticks.get(tick.id)?.stop();
      const entry = { tick, stop: paused ? nothing : startTick(tick) };
      ticks.set(tick.id, entry);
      return () => {
        if (ticks.get(tick.id) !== entry) return;
        entry.stop();
        ticks.delete(tick.id);
      };
    },

    registerKey(binding) {
      if (mode !== 'app') return nothing;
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
      if (!listening) return;
      listening = false;
      document.removeEventListener('visibilitychange', followVisibility);
      window.removeEventListener('keydown', deliverKey);
      window.removeEventListener('keyup', deliverKey);
    },
  };
}

function startTick({ id, intervalMs, fire }: TickRegistration): () => void {
  const run = () => guarded(`tick '${id}'`, fire);
  if (intervalMs >= SHORTEST_TIMER_MS) {
    const timer = setInterval(run, intervalMs);
    return () => clearInterval(timer);
  }
  let lastFireAt = 0;
  let frame = requestAnimationFrame(function onFrame(time) {
    // Asked for first, so that a tick that stops itself cancels this one.
    frame = requestAnimationFrame(onFrame);
    if (time - lastFireAt < intervalMs) return;
    lastFireAt = time;
    run();
  });
  return () => cancelAnimationFrame(frame);
}

function guarded(what: string, run: () => void): void {
  try {
    run();
  } catch (error) {
    console.error(`[kivo] ${what} threw:`, error);
  }
}
