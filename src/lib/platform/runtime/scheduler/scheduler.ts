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
  preventDefault: boolean;
}

/** A page's ticks and key bindings. Both register functions return the unregister function. */
export interface Scheduler {
  registerTick(tick: TickRegistration): () => void;
  /** Only the latest binding of a combination gets the event, even if it ignores it. */
  registerKey(binding: KeyRegistration): () => void;
  /** Whether a binding takes the key from the focused control, which then must not act on it. */
  takesKey(event: KeyboardEvent): boolean;
  pauseTicks(): void;
  resumeTicks(): void;
  dispose(): void;
}

const noop = () => {};

export const INERT_SCHEDULER: Scheduler = {
  registerTick: () => noop,
  registerKey: () => noop,
  takesKey: () => false,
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

  function bindingOf(event: KeyboardEvent): KeyRegistration | undefined {
    const binding = bindings[event.type as KeyRegistration['event']].get(keyComboFromEvent(event))?.at(-1);
    const isIgnored = isAboveApp(event.target) || (binding?.ignoreEditable && isEditableTarget(event.target));
    return isIgnored ? undefined : binding;
  }

  function deliverKey(event: KeyboardEvent): void {
    const binding = bindingOf(event);
    if (!binding) return;
    // Also on key repeat: the focused button would otherwise be pressed when a held Space is released.
    if (binding.preventDefault) event.preventDefault();
    if (event.type === 'keydown' && event.repeat && !binding.allowRepeat) return;
    guarded(`key binding '${binding.id}'`, () => binding.fire(event));
  }

  /** Deferred until the first registration, so that a scheduler from a discarded render leaks no listeners. */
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

    takesKey: event => bindingOf(event)?.preventDefault ?? false,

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
  if (intervalMs >= SHORTEST_TIMER_MS) return repeatEvery(intervalMs, run);
  let lastFireAt = 0;
  let frame = requestAnimationFrame(function onFrame(time) {
    // Request the next frame first, so that a tick that stops itself cancels it.
    frame = requestAnimationFrame(onFrame);
    if (time - lastFireAt < intervalMs) return;
    lastFireAt = time;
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
