// Visits every component node and action of an unvalidated document. Malformed values are skipped silently: callers
// validate afterwards.

import { fieldAt, isPlainRecord } from '#base/records.ts';
import { exceedingField } from '../document/document-limits.ts';
import { envelopeActionSlots, type SlotPath, slotsFor } from './slots.ts';

type Rec = Record<string, unknown>;

/** A node or an action: a record whose `type` is a string. */
export interface TypedRecord extends Rec {
  type: string;
}

export const isTyped = (value: unknown): value is TypedRecord => isPlainRecord(value) && typeof value.type === 'string';

export interface Visit {
  /** The visited value's path, such as `pages.home.children[2]`. */
  readonly path: string;
  /** Puts another value in its place. */
  replace(value: unknown): void;
}

export interface SpecVisitors {
  component?(node: TypedRecord, visit: Visit): void;
  action?(action: TypedRecord, visit: Visit): void;
}

/** The array or record that contains a value; a replacement is written back into it. */
type Holder = Rec | unknown[];
type Key = string | number;
type VisitPlace = (holder: Holder, key: Key, value: unknown, trail: string) => void;

/** Nine levels of menus, the first included. */
const MAX_SUBMENU_DEPTH = 8;

const put = (holder: Holder, key: Key, value: unknown) => {
  (holder as Rec)[key] = value;
};

/** Calls `visit` for every value at the end of a slot path. */
export function eachAtPath(value: unknown, path: SlotPath, visit: VisitPlace): void {
  follow(value, 0, '', undefined, '');

  function follow(at: unknown, step: number, trail: string, holder: Holder | undefined, key: Key): void {
    const name = path[step];
    if (name === undefined) {
      if (holder) visit(holder, key, at, trail);
    } else if (name === '*') {
      if (!Array.isArray(at)) return;
      for (const [index, item] of at.entries()) follow(item, step + 1, `${trail}[${index}]`, at, index);
    } else if (isPlainRecord(at)) {
      const names = name === '**' ? Object.keys(at) : Object.hasOwn(at, name) ? [name] : [];
      for (const field of names) follow(at[field], step + 1, `${trail}.${field}`, at, field);
    }
  }
}

/** Visits nothing in a document that is nested too deeply: validation refuses it. */
export function walkRawSpec(spec: unknown, visitors: SpecVisitors): void {
  if (!isPlainRecord(spec) || exceedingField(spec)) return;
  const pages = fieldAt(spec, 'pages');
  if (isPlainRecord(pages)) {
    for (const [key, page] of Object.entries(pages)) walkNode(pages, key, page, `pages.${key}`, visitors);
  }
  for (const slot of envelopeActionSlots()) {
    eachAtPath(spec, slot, (holder, key, value, trail) => walkActionList(holder, key, value, trail.slice(1), visitors));
  }
  const menuBar = fieldAt(spec, 'meta', 'rarezaz', 'menuBar');
  if (Array.isArray(menuBar)) {
    for (const [index, menu] of menuBar.entries()) {
      walkMenuItems(fieldAt(menu, 'items'), `meta.rarezaz.menuBar[${index}].items`, visitors);
    }
  }
  walkMenuItems(fieldAt(spec, 'meta', 'rarezaz', 'tray', 'menu'), 'meta.rarezaz.tray.menu', visitors);
}

/** Visits a node, then all below it, then its own actions. */
export function walkNode(holder: Holder, key: Key, node: unknown, path: string, visitors: SpecVisitors): void {
  if (!isTyped(node)) return;
  let replaced = false;
  visitors.component?.(node, {
    path,
    replace: value => {
      replaced = true;
      put(holder, key, value);
    },
  });
  if (replaced) {
    walkChildren((holder as Rec)[key], path, visitors);
    return;
  }
  const slots = slotsFor(node.type);
  if (!slots) {
    walkChildren(node, path, visitors);
    return;
  }
  for (const slot of slots.components) {
    eachAtPath(node, slot, (list, index, child, trail) => walkNode(list, index, child, path + trail, visitors));
  }
  for (const slot of slots.actions) {
    eachAtPath(node, slot, (list, index, action, trail) => walkActionList(list, index, action, path + trail, visitors));
  }
}

/** For an unknown or replaced node, only `children` is known to hold nodes. */
function walkChildren(node: unknown, path: string, visitors: SpecVisitors): void {
  eachAtPath(node, ['children', '*'], (list, index, child, trail) =>
    walkNode(list, index, child, path + trail, visitors),
  );
}

export function walkActionList(holder: Holder, key: Key, value: unknown, path: string, visitors: SpecVisitors): void {
  if (Array.isArray(value)) {
    for (const [index, item] of value.entries()) walkActionList(value, index, item, `${path}[${index}]`, visitors);
  } else if (isTyped(value)) {
    visitors.action?.(value, { path, replace: replacement => put(holder, key, replacement) });
  }
}

export function walkMenuItems(items: unknown, path: string, visitors: SpecVisitors, depth = 0): void {
  if (!Array.isArray(items) || depth > MAX_SUBMENU_DEPTH) return;
  for (const [index, item] of items.entries()) {
    if (!isPlainRecord(item)) continue;
    const at = `${path}[${index}]`;
    const actions = fieldAt(item, 'actions');
    if (Array.isArray(actions)) walkActionList(item, 'actions', actions, `${at}.actions`, visitors);
    walkMenuItems(fieldAt(item, 'items'), `${at}.items`, visitors, depth + 1);
  }
}
