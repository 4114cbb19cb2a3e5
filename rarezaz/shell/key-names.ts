// X11 keysyms for the key values of parsed accelerators. Desktop menus identify keys by the same names.

export interface Keysym {
  readonly name: string;
  readonly code: number;
}

const NAMED_KEYS: ReadonlyMap<string, readonly [name: string, code: number]> = new Map([
  [' ', ['space', 0x20]],
  ['+', ['plus', 0x2b]],
  ['-', ['minus', 0x2d]],
  ['backspace', ['BackSpace', 0xff08]],
  ['tab', ['Tab', 0xff09]],
  ['enter', ['Return', 0xff0d]],
  ['escape', ['Escape', 0xff1b]],
  ['home', ['Home', 0xff50]],
  ['arrowleft', ['Left', 0xff51]],
  ['arrowup', ['Up', 0xff52]],
  ['arrowright', ['Right', 0xff53]],
  ['arrowdown', ['Down', 0xff54]],
  ['pageup', ['Page_Up', 0xff55]],
  ['pagedown', ['Page_Down', 0xff56]],
  ['end', ['End', 0xff57]],
  ['printscreen', ['Print', 0xff61]],
  ['insert', ['Insert', 0xff63]],
  ['delete', ['Delete', 0xffff]],
  ['mediaplaypause', ['AudioPlay', 0x1008ff14]],
]);

const F1 = 0xffbe;

export function keysymOf(key: string): Keysym | undefined {
  if (/^[a-z\d]$/.test(key)) return { name: key, code: key.charCodeAt(0) };
  if (/^f([1-9]|1\d|2[0-4])$/.test(key)) return { name: key.toUpperCase(), code: F1 + Number(key.slice(1)) - 1 };
  const named = NAMED_KEYS.get(key);
  return named && { name: named[0], code: named[1] };
}
