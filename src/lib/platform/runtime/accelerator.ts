// An accelerator names a key combination in an app's desktop declaration, such as "CmdOrCtrl+Shift+K".

export interface ParsedAccelerator {
  /** The lower-cased `KeyboardEvent.key` value. */
  readonly key: string;
  readonly ctrl: boolean;
  readonly meta: boolean;
  readonly shift: boolean;
  readonly alt: boolean;
}

export interface AcceleratorInput {
  readonly type?: string;
  readonly key: string;
  readonly control?: boolean;
  readonly meta?: boolean;
  readonly shift?: boolean;
  readonly alt?: boolean;
}

export const KEY_ALIASES: ReadonlyMap<string, string> = new Map([
  ['plus', '+'],
  ['space', ' '],
  ['tab', 'tab'],
  ['backspace', 'backspace'],
  ['delete', 'delete'],
  ['del', 'delete'],
  ['insert', 'insert'],
  ['return', 'enter'],
  ['enter', 'enter'],
  ['up', 'arrowup'],
  ['down', 'arrowdown'],
  ['left', 'arrowleft'],
  ['right', 'arrowright'],
  ['home', 'home'],
  ['end', 'end'],
  ['pageup', 'pageup'],
  ['pagedown', 'pagedown'],
  ['escape', 'escape'],
  ['esc', 'escape'],
]);

/** "primary" is Command on macOS and Control elsewhere. */
const MODIFIERS: ReadonlyMap<string, 'primary' | 'ctrl' | 'meta' | 'shift' | 'alt'> = new Map([
  ['cmdorctrl', 'primary'],
  ['commandorcontrol', 'primary'],
  ['mod', 'primary'],
  ['cmd', 'meta'],
  ['command', 'meta'],
  ['super', 'meta'],
  ['meta', 'meta'],
  ['ctrl', 'ctrl'],
  ['control', 'ctrl'],
  ['shift', 'shift'],
  ['alt', 'alt'],
  ['option', 'alt'],
  ['altgr', 'alt'],
]);

/**
 * The `key` by which shortcuts know a key press. On a layout without Latin letters, they are where the US layout has them.
 * Also injected into pages as source text, so it must not reference anything outside itself.
 */
export const shortcutKey = ({ key, code }: { readonly key: string; readonly code: string }): string =>
  // In some scripts, vowels are combining marks.
  /^[[\p{L}\p{M}]--\p{Script=Latin}]+$/v.test(key) && /^Key[A-Z]$/.test(code) ? code.slice(3).toLowerCase() : key;

/** The elements that keep all keys to themselves while the focus is in them. */
export const KEY_OWNERS = 'dialog, select:open, [role=menu]';

/** Returns null unless the text names exactly one key besides its modifiers. */
export function parseAccelerator(text: string, platform = 'darwin'): ParsedAccelerator | null {
  const primary = platform === 'darwin' ? 'meta' : 'ctrl';
  const parsed = { key: '', ctrl: false, meta: false, shift: false, alt: false };
  for (const part of text.split('+')) {
    const name = part.trim().toLowerCase();
    if (!name) continue;
    const modifier = MODIFIERS.get(name);
    if (modifier) parsed[modifier === 'primary' ? primary : modifier] = true;
    else if (parsed.key) return null;
    else parsed.key = KEY_ALIASES.get(name) ?? name;
  }
  return parsed.key ? parsed : null;
}

/** Whether the input is a key press with exactly that key and those modifiers. */
export function inputMatchesAccelerator(accelerator: ParsedAccelerator, input: AcceleratorInput): boolean {
  const { type = 'keyDown', key, control = false, meta = false, shift = false, alt = false } = input;
  return (
    type.toLowerCase() === 'keydown' &&
    key.toLowerCase() === accelerator.key &&
    control === accelerator.ctrl &&
    meta === accelerator.meta &&
    shift === accelerator.shift &&
    alt === accelerator.alt
  );
}
