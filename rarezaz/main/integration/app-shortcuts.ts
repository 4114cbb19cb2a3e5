import { TaskQueue } from '#base/keyed-queue.ts';
import { inputMatchesAccelerator, parseAccelerator } from '#platform/runtime/accelerator.ts';
import type { RarezazIntegrationModel } from '#rarezaz/shared/integration-model.ts';
import type { GlobalShortcuts, ShellWindow } from '#rarezaz/shell/desktop-shell.ts';
import type { SendCommand } from './command-menu.ts';

type Shortcuts = RarezazIntegrationModel['shortcuts'];

/** Replaces the window's shortcuts. Of two with the same keys the first wins; unparseable ones are dropped. */
export function captureWindowShortcuts(
  window: ShellWindow,
  shortcuts: Shortcuts,
  platform: NodeJS.Platform,
  send: SendCommand,
): void {
  const captured = shortcuts.flatMap(({ id, accelerator, scope }) => {
    const keys = scope === 'window' && parseAccelerator(accelerator, platform);
    return keys ? { id, keys } : [];
  });
  const combinations = captured.map(({ keys: { ctrl, ...rest } }) => ({ ...rest, control: ctrl }));
  window.captureKeys(combinations, input => {
    const match = captured.find(({ keys }) => inputMatchesAccelerator(keys, input));
    if (match) send(match.id);
  });
}

/** The global shortcuts that each app holds. */
export class AppGlobalShortcuts {
  readonly #service: GlobalShortcuts | undefined;
  /** Registered accelerators by app id. */
  readonly #registered = new Map<string, readonly string[]>();
  /** Registering is asynchronous, so an overlapping change would miss the accelerators that it must release. */
  readonly #changes = new TaskQueue();

  constructor(service: GlobalShortcuts | undefined) {
    this.#service = service;
  }

  replace(appId: string, shortcuts: Shortcuts, send: SendCommand): Promise<void> {
    return this.#changes.run(async () => {
      this.#release(appId);
      const held: string[] = [];
      for (const { id, accelerator, scope } of shortcuts) {
        if (scope === 'global' && (await this.#register(accelerator, () => send(id)))) held.push(accelerator);
      }
      this.#registered.set(appId, held);
    });
  }

  release(appId: string): Promise<void> {
    return this.#changes.run(async () => this.#release(appId));
  }

  #release(appId: string): void {
    for (const accelerator of this.#registered.get(appId) ?? []) this.#service?.unregister(accelerator);
    this.#registered.delete(appId);
  }

  async #register(accelerator: string, pressed: () => void): Promise<boolean> {
    if (!this.#service) return false;
    try {
      if (typesText(accelerator)) throw new Error('a key that types text needs Ctrl, Alt or Super');
      if (await this.#service.register(accelerator, pressed)) return true;
      console.warn(`[desktop] global shortcut ${accelerator} is held by another app`);
    } catch (error) {
      console.warn(`[desktop] global shortcut ${accelerator} rejected:`, (error as Error).message);
    }
    return false;
  }
}

/** As global shortcuts, such keys would hand an app what the user types into other programs, passwords included. */
function typesText(accelerator: string): boolean {
  const keys = parseAccelerator(accelerator);
  return keys !== null && keys.key.length === 1 && !(keys.ctrl || keys.alt || keys.meta);
}
