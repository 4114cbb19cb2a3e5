import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { Amount, IconName, PositiveInt, Size, StatePath, Template, Tone } from '../props.ts';
import { Children, component } from './component.ts';

/** Tints rows by the text of a field's value. */
export const RowToneSchema = z.object({
  field: z.string(),
  map: z.record(z.string(), Tone),
});

/** A button in every row. The row is `this` for its labels and actions. */
export const RowActionSchema = z.object({
  label: LocalizableString,
  onClick: ActionList,
  variant: z.enum(['primary', 'secondary', 'destructive', 'ghost']).optional(),
  confirm: z.boolean().optional(),
});

export const TableSchema = component('Table', {
  /** Yields a list of records. */
  source: Template,
  /** Labels are not interpolated. */
  columns: z
    .array(z.object({ field: z.string(), label: LocalizableString.optional(), width: PositiveInt.optional() }))
    .optional(),
  density: z.enum(['comfortable', 'compact']).optional(),
  resizableColumns: z.boolean().optional(),
  /** The path holds the list of the selected rows' keys, each the text of the row's field `key`. */
  selection: z.object({ bindTo: StatePath, key: z.string().optional() }).optional(),
  defaultSort: z.object({ field: z.string(), dir: z.enum(['asc', 'desc']) }).optional(),
  pageSize: PositiveInt.optional(),
  onRowClick: ActionList.optional(),
  rowTone: RowToneSchema.optional(),
  rowActions: z.array(RowActionSchema).optional(),
});

export const ChartSchema = component('Chart', {
  variant: z.enum(['bar', 'line', 'pie', 'candlestick']),
  /** Yields a list of data points. */
  source: Template,
  /** This and the axis captions are not interpolated. */
  title: LocalizableString.optional(),
  xLabel: LocalizableString.optional(),
  yLabel: LocalizableString.optional(),
  height: Size.optional(),
});

export const ListSchema = component('List', {
  /** Yields a list of items. */
  source: Template,
  itemKey: z.string().optional(),
  /** Not interpolated. */
  emptyText: LocalizableString.optional(),
  columns: PositiveInt.optional(),
  gap: Size.optional(),
  layout: z.enum(['masonry', 'rail']).optional(),
  /** Rendered once for each item, which is `this`. */
  children: Children,
});

export const PaginationSchema = component('Pagination', {
  /** The state path that holds the current page, from 1. */
  bindTo: StatePath,
  totalPages: Amount,
  onChange: ActionList.optional(),
});

export const MatrixSchema = component('Matrix', {
  /** Yields a list of rows, each a list of cells. */
  source: Template,
  valueField: z.string().optional(),
  labelField: z.string().optional(),
  showValues: z.boolean().optional(),
  colorMode: z.enum(['none', 'categorical', 'scale']).optional(),
  /** From the text of a value to a CSS colour. */
  colors: z.record(z.string(), z.string()).optional(),
  scale: z.object({ min: z.number(), max: z.number(), from: z.string(), to: z.string() }).optional(),
  square: z.boolean().optional(),
  gap: z.enum(['none', 'sm', 'md']).optional(),
  onCellClick: ActionList.optional(),
});

/** A layer of a map: a template that yields a list, or a list written out as JSON. */
const MapLayer = Template;

export const MapSchema = component('Map', {
  /** Yields a record with `lat` and `lng`, or a string "lat,lng". */
  center: Template.optional(),
  zoom: z.number().min(1).max(19).optional(),
  height: Size.optional(),
  markers: MapLayer.optional(),
  regions: MapLayer.optional(),
  lines: MapLayer.optional(),
  onMarkerClick: ActionList.optional(),
  /** A URL with "{z}", "{x}" and "{y}" in it. */
  tiles: z.string().optional(),
});

export const CanvasSchema = component('Canvas', {
  /** Yields a list of shapes. */
  source: Template,
  width: z.number().positive().optional(),
  height: z.number().positive().optional(),
  background: z.string().optional(),
  grid: z.object({ cols: PositiveInt, rows: PositiveInt }).optional(),
  onClick: ActionList.optional(),
});

export const SourceListItemSchema = z.object({
  label: LocalizableString,
  value: z.string(),
  icon: IconName.optional(),
  count: Amount.optional(),
  group: z.string().optional(),
});

export const SourceListSchema = component('SourceList', {
  items: z.array(SourceListItemSchema).optional(),
  /** Yields a list of rows, for use without `items`. */
  source: Template.optional(),
  labelField: z.string().optional(),
  valueField: z.string().optional(),
  groupField: z.string().optional(),
  countField: z.string().optional(),
  iconField: z.string().optional(),
  bindTo: StatePath,
  onSelect: ActionList.optional(),
  emptyText: LocalizableString.optional(),
});
