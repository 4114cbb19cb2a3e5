/*
 * Zod building blocks shared by the component schemas, so that a size is checked against the same
 * values wherever it occurs. The icon list is the single source for both the run-time check and
 * the static type.
 */
import { z } from 'zod';
import { AssetName, Template } from '../primitives/strings.ts';

export const Size = z.enum(['sm', 'md', 'lg']);
/** Neutral, green, amber, red and blue. */
export const Tone = z.enum(['default', 'success', 'warning', 'destructive', 'info']);
/**
 * Zero, negatives and fractions fail: 3 passes, 0 and 2.5 don't.
 */
export const PositiveInt = z.int().positive();
/** A number means pixels. */
export const CssLength = z.union([z.string(), z.number()]);
/** A fixed number, or a template read as one. */
export const Amount = z.union([Template, z.number()]);

/** Takes precedence over `src`. */
export const AssetRefField = AssetName.min(1).optional();

/**
 * `as const` keeps the literal names; without it `IconName` would widen to `string`.
 */
export const ICON_NAMES = [
  'check',
  'x',
  'plus',
  'minus',
  'arrow-right',
  'arrow-left',
  'arrow-up',
  'arrow-down',
  'chevron-right',
  'chevron-down',
  'search',
  'calendar',
  'clock',
  'map-pin',
  'star',
  'heart',
  'user',
  'users',
  'home',
  'mail',
  'phone',
  'download',
  'upload',
  'edit',
  'trash',
  'info',
  'alert-triangle',
  'tag',
  'camera',
  'image',
  'music',
  'book',
  'globe',
  'sun',
  'moon',
  'bell',
  'link',
  'file',
  'send',
  'sparkles',
  'shield',
  'trending-up',
  'inbox',
  'folder',
  'settings',
  'filter',
  'list',
  'grid',
  'archive',
  'copy',
  'refresh',
  'terminal',
] as const;
export const IconName = z.enum(ICON_NAMES);
/**
 * Shares its name with the schema, so one import serves as value and type.
 */
export type IconName = z.output<typeof IconName>;
