import type { MenuEntry } from './menu-protocol.ts';

/**
 * The menu bar or one open menu: its elements, its highlighted entry and its position. Injected as source text, so it
 * must not reference anything outside itself.
 */
export class MenuList {
  readonly element = document.createElement('div');
  readonly entries: readonly MenuEntry[];
  /** -1 when nothing is highlighted. */
  activeIndex = -1;

  constructor(role: 'menubar' | 'menu', entries: readonly MenuEntry[]) {
    this.entries = entries;
    Object.assign(this.element, { role, tabIndex: -1 });
    this.element.append(...entries.map(entry => this.#render(entry)));
  }

  get activeEntry(): MenuEntry | undefined {
    return this.entries[this.activeIndex];
  }

  get activeRow(): HTMLElement | undefined {
    return this.element.children[this.activeIndex] as HTMLElement | undefined;
  }

  /** Highlights and focuses an entry. A disabled entry or -1 clears the highlight. */
  activate(index: number): void {
    this.activeRow?.classList.remove('active');
    this.activeIndex = this.entries[index]?.enabled ? index : -1;
    this.activeRow?.classList.add('active');
    (this.activeRow ?? this.element).focus();
  }

  /** The index of the next enabled entry whose label starts with `prefix`, wrapping around; -1 if there is none. */
  find(step: 1 | -1, from = this.activeIndex, prefix = ''): number {
    const { length } = this.entries;
    const start = from < 0 && step < 0 ? length : from;
    for (let distance = 1; distance <= length; distance++) {
      const index = (start + step * distance + length) % length;
      const entry = this.entries[index];
      if (entry?.enabled && entry.label.trim().toLowerCase().startsWith(prefix)) return index;
    }
    return -1;
  }

  /** Opens below a title of the bar, and scrolls rather than cover it. */
  placeBelow({ left, bottom }: DOMRect): void {
    this.element.style.maxHeight = `calc(100% - ${bottom}px)`;
    this.#moveTo(left, bottom);
  }

  /** Opens to the right of a row or a point, or to its left where there is no room. */
  placeBeside({ left, right, top }: DOMRect): void {
    const width = this.element.offsetWidth;
    this.#moveTo(right + width > innerWidth && left >= width ? left - width : right, top);
  }

  /** Menus are part of the page, so they can't extend past the window's edges. */
  #moveTo(x: number, y: number): void {
    const { style, offsetWidth, offsetHeight } = this.element;
    style.left = `${Math.max(0, Math.min(x, innerWidth - offsetWidth))}px`;
    style.top = `${Math.max(0, Math.min(y, innerHeight - offsetHeight))}px`;
  }

  #render({ role, label, enabled, checked, shortcut, submenu }: MenuEntry): HTMLElement {
    const create = (properties: Partial<HTMLElement>) => Object.assign(document.createElement('div'), properties);
    if (role === 'separator') return create({ role });
    const row = create({
      role,
      tabIndex: -1,
      ariaDisabled: String(!enabled),
      ...(checked !== undefined && { ariaChecked: String(checked) }),
      ...(submenu && { ariaHasPopup: 'menu', ariaExpanded: 'false' }),
      ...(shortcut && { ariaKeyShortcuts: shortcut.replace('Ctrl', 'Control') }),
    });
    row.append(create({ className: 'label', textContent: label }));
    if (shortcut) row.append(create({ className: 'shortcut', textContent: shortcut, ariaHidden: 'true' }));
    return row;
  }
}
