import { KEY_OWNERS, shortcutKey } from '../accelerator.ts';

/** Thrown for an invalid key combination. */
export class KeyComboError extends Error {
  override readonly name = 'KeyComboError';
}

/** Modifier aliases. "cmd" and "ctrl" both mean the platform's primary modifier. */
const MODIFIER_KEYS: ReadonlyMap<string, string> = new Map([
  ['mod', 'mod'],
  ['cmd', 'mod'],
  ['ctrl', 'mod'],
  ['shift', 'shift'],
  ['alt', 'alt'],
]);
const MODIFIER_ORDER = ['mod', 'shift', 'alt'];

const NAMED_KEYS = [
  ...['arrowleft', 'arrowright', 'arrowup', 'arrowdown', 'enter', 'escape', 'space', 'tab', 'backspace', 'delete'],
  ...['home', 'end', 'pageup', 'pagedown'],
  ...['f1', 'f2', 'f3', 'f4', 'f5', 'f6', 'f7', 'f8', 'f9', 'f10', 'f11', 'f12'],
  ...[',', '.', '/', ';', "'", '[', ']', '\\', '-', '=', '`'],
];

/** The canonical form of a combination: modifiers in fixed order, then the main key, lower case, joined by "+". */
export function normalizeKeyCombo(combo: unknown): string {
  if (typeof combo !== 'string') throw new KeyComboError(`Key combo must be a string, got ${typeof combo}`);
  const parts = combo
    .split('+')
    .map(part => part.trim().toLowerCase())
    .filter(Boolean);
  const key = parts.pop();
  if (key === undefined) throw new KeyComboError(`Empty key combo: '${combo}'`);
  if (MODIFIER_KEYS.has(key)) {
    throw new KeyComboError(
      `Key combo '${combo}' has only modifier(s); needs a main key (a-z, 0-9, ArrowLeft, Escape, etc.)`,
    );
  }
  if (!/^[a-z0-9]$/.test(key) && !NAMED_KEYS.includes(key)) {
    const examples = NAMED_KEYS.slice(0, 10).join(', ');
    throw new KeyComboError(
      `Unknown main key '${key}' in '${combo}'. Use single chars (a-z, 0-9) or named keys: ${examples}...`,
    );
  }
  const modifiers = new Set<string>();
  for (const part of parts) {
    const modifier = MODIFIER_KEYS.get(part);
    if (!modifier) {
      throw new KeyComboError(`Unknown modifier '${part}' in '${combo}'. Allowed: Mod, Cmd, Ctrl, Shift, Alt`);
    }
    if (modifiers.has(modifier)) throw new KeyComboError(`Duplicate modifier '${part}' in '${combo}'`);
    modifiers.add(modifier);
  }
  return [...MODIFIER_ORDER.filter(modifier => modifiers.has(modifier)), key].join('+');
}

export function keyComboFromEvent(event: KeyboardEvent): string {
  const mod = isMacLikePlatform() ? event.metaKey : event.ctrlKey;
  const pressed = shortcutKey(event);
  const key = pressed === ' ' ? 'space' : pressed.toLowerCase();
  return [mod && 'mod', event.shiftKey && 'shift', event.altKey && 'alt', key].filter(Boolean).join('+');
}

export function isMacLikePlatform(): boolean {
  if (typeof navigator === 'undefined') return false;
  return /mac/i.test(navigator.platform) || /iphone|ipad/i.test(navigator.userAgent);
}

/** Whether an event's target is in an open dialog or menu above the app. */
export const isAboveApp = (target: EventTarget | null): boolean =>
  Boolean((target as Partial<Element> | null)?.closest?.(KEY_OWNERS));

/** Whether an event's target is an enabled form field or editable content. */
export function isEditableTarget(target: EventTarget | null): boolean {
  const { tagName = '', disabled, isContentEditable } = (target ?? {}) as Partial<HTMLInputElement>;
  return /^(input|textarea|select)$/i.test(tagName) ? !disabled : isContentEditable === true;
}
