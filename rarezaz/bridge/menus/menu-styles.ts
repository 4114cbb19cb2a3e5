/**
 * Holds the CSS that makes room for the menu bar in the page and draws the bar and its menus. Both
 * sheets use this height, so the page starts where the bar ends; the bar's 28px include 3px of
 * vertical padding and a 1px border, which leaves 24px for the titles. The selectors rely on the
 * roles, ARIA attributes and class names that `MenuList` sets, so the two must change together. A
 * menu's 1px border and 4px padding add up to the 5px that `expand` subtracts to align a submenu's
 * first entry with its parent row.
 */
const MENU_BAR_HEIGHT = 28;

/** Moves the page below the bar. Containment makes the body the viewport of fixed elements too. */
export const PAGE_STYLES = `
  html { box-sizing: border-box; padding-top: ${MENU_BAR_HEIGHT}px }
  body { contain: layout; container-type: size }
  dialog:modal { top: ${MENU_BAR_HEIGHT}px; max-height: calc(100% - ${MENU_BAR_HEIGHT}px - 2em) }
`;

/** For the menus' shadow root. They follow the desktop's colour scheme, not the app's theme. */
export const MENU_STYLES = `
  :host { all: initial !important }
  *, ::before, ::after { box-sizing: border-box; outline: none }
  dialog, [role=menubar] {
    color-scheme: light dark;
    color: light-dark(#1c1a17, #f3f0ec);
    font: 13px/18px system-ui, sans-serif;
    white-space: nowrap;
    user-select: none;
    cursor: default;
  }
  dialog { inset: 0; width: auto; height: auto; max-width: none; max-height: none; margin: 0; padding: 0 }
  dialog, dialog::backdrop { border: 0; background: none }
  .label { overflow: hidden; text-overflow: ellipsis }

  [role=menubar] {
    position: fixed;
    inset: 0 0 auto;
    display: flex;
    height: ${MENU_BAR_HEIGHT}px;
    padding: 2px 4px 1px;
    border-bottom: 1px solid light-dark(#e4e0da, #2f2c28);
    background: light-dark(#f7f5f2, #171614);
    & > * { display: flex; align-items: center; min-width: 0; padding: 0 8px; border-radius: 5px }
    & > :is(:hover, .active) { background: light-dark(#e4e0da, #3d3833) }
    & > :focus-visible { outline: 1px solid; outline-offset: -1px }
  }

  [role=menu] {
    position: fixed;
    width: max-content;
    min-width: min(180px, 100%);
    max-width: min(440px, 100%);
    max-height: 100%;
    padding: 4px;
    overflow: hidden auto;
    scrollbar-width: thin;
    border: 1px solid light-dark(#d6d0c7, #46413b);
    border-radius: 8px;
    background: light-dark(#fff, #211f1c);
    box-shadow: 0 6px 20px light-dark(#0002, #0008);
    & > [role^=menuitem] {
      position: relative;
      display: flex;
      gap: 28px;
      justify-content: space-between;
      min-height: 26px;
      padding: 4px 10px 4px 24px;
      border-radius: 5px;
    }
    & > [role=separator] { margin: 4px 6px; border-top: 1px solid light-dark(#e4e0da, #3d3833) }
    & > .active { color: #fff; background: #c72a6f; outline: 1px solid transparent }
    & > [aria-disabled=true] { color: light-dark(#8a847b, #8d867d) }
    & > :not(.active, [aria-disabled=true]) > .shortcut { color: light-dark(#6f6a62, #a7a096) }
    & > [aria-haspopup] { padding-right: 28px }
    & > [aria-checked=true]::before, & > [aria-haspopup]::after {
      content: '';
      position: absolute;
      top: 10px;
      width: 6px;
      height: 6px;
      border: solid;
      border-width: 0 1.5px 1.5px 0;
    }
    & > [aria-haspopup]::after { right: 12px; rotate: -45deg }
    & > [role=menuitemcheckbox][aria-checked=true]::before { top: 7px; left: 9px; width: 5px; height: 10px; rotate: 45deg }
    & > [role=menuitemradio][aria-checked=true]::before { left: 9px; border-width: 3px; border-radius: 50% }
  }
`;
