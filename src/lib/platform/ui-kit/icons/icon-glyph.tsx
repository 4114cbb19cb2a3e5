/*
 * Draws line icons from a table of path data. `IconGlyph` looks its name up in `ICON_PATHS` and
 * puts each string it finds into a path element of one SVG, so an icon such as `x` becomes two
 * strokes. Colour, line width and line ends are set once on the SVG, which is why the table holds
 * nothing but shapes. The table is keyed by `IconName`, so a name added to that type without paths
 * fails type checking, whereas the component takes any string and copes with a miss at run time.
 */
import type { ReactNode } from 'react';
import { ownField } from '#base/records.ts';
import type { IconName } from '#platform/dsl/components/props.ts';

/** SVG path data of each icon, for a 24 × 24 viewBox. */
export const ICON_PATHS: Readonly<Record<IconName, readonly string[]>> = {
  check: ['M5 12.5l4.5 4.5L19 7.5'],
  x: ['M6 6l12 12', 'M18 6L6 18'],
  plus: ['M12 5v14', 'M5 12h14'],
  minus: ['M5 12h14'],
  'arrow-right': ['M4 12h16', 'M14 6l6 6-6 6'],
  'arrow-left': ['M20 12H4', 'M10 6l-6 6 6 6'],
  'arrow-up': ['M12 20V4', 'M6 10l6-6 6 6'],
  'arrow-down': ['M12 4v16', 'M6 14l6 6 6-6'],
  'chevron-right': ['M9 5.5l6.5 6.5L9 18.5'],
  'chevron-down': ['M5.5 9l6.5 6.5L18.5 9'],
  search: ['M17.5 11a6.5 6.5 0 1 1-13 0a6.5 6.5 0 0 1 13 0z', 'M16 16l4.5 4.5'],
  calendar: [
    'M5.5 5h13a2 2 0 0 1 2 2v11.5a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2V7a2 2 0 0 1 2-2z',
    'M3.5 10h17',
    'M8 3v4',
    'M16 3v4',
  ],
  clock: ['M21 12a9 9 0 1 1-18 0a9 9 0 0 1 18 0z', 'M12 7v5l3.5 2'],
  'map-pin': [
    'M12 21.5C7.5 17 5 13.5 5 10a7 7 0 0 1 14 0c0 3.5-2.5 7-7 11.5z',
    'M14.5 10a2.5 2.5 0 1 1-5 0a2.5 2.5 0 0 1 5 0z',
  ],
  star: ['M12 3l2.8 5.8 6.3.9-4.6 4.4 1.1 6.3L12 17.4l-5.6 3 1.1-6.3L2.9 9.7l6.3-.9z'],
  heart: ['M12 20.5C6 16.2 3 12.8 3 9a4.7 4.7 0 0 1 9-2.1A4.7 4.7 0 0 1 21 9c0 3.8-3 7.2-9 11.5z'],
  user: ['M16 8a4 4 0 1 1-8 0a4 4 0 0 1 8 0z', 'M4.5 20.5c.7-3.9 3.5-6 7.5-6s6.8 2.1 7.5 6'],
  users: [
    'M12.5 8a3.5 3.5 0 1 1-7 0a3.5 3.5 0 0 1 7 0z',
    'M2.5 20c.5-3.6 2.9-5.5 6.5-5.5s6 1.9 6.5 5.5',
    'M16 4.8a3.5 3.5 0 0 1 0 6.4',
    'M18 15c2 .8 3.2 2.5 3.5 5',
  ],
  home: ['M3 11.5L12 4l9 7.5', 'M5.5 9.5v10.5h13V9.5', 'M10 20v-6h4v6'],
  mail: ['M5 5h14a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V7a2 2 0 0 1 2-2z', 'M3.5 7l8.5 6.5L20.5 7'],
  phone: [
    'M8.2 3.5H5.5a2 2 0 0 0-2 2.2C4.3 13.6 10.4 19.7 18.3 20.5a2 2 0 0 0 2.2-2v-2.7l-4.7-1.6-2 2a14 14 0 0 1-6-6l2-2z',
  ],
  download: ['M12 4v11.5', 'M7 10.5l5 5 5-5', 'M4 16.5v2a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-2'],
  upload: ['M12 15.5V4', 'M7 9l5-5 5 5', 'M4 16.5v2a2 2 0 0 0 2 2h12a2 2 0 0 0 2-2v-2'],
  edit: ['M4 20l1-4.5L16 4.5a2.1 2.1 0 0 1 3 0l.5.5a2.1 2.1 0 0 1 0 3L8.5 19z', 'M14 6.5l3.5 3.5'],
  trash: [
    'M4 6.5h16',
    'M9 6.5v-2a1 1 0 0 1 1-1h4a1 1 0 0 1 1 1v2',
    'M6 6.5l.8 12.2a2 2 0 0 0 2 1.8h6.4a2 2 0 0 0 2-1.8L18 6.5',
    'M10 10.5v6',
    'M14 10.5v6',
  ],
  info: ['M21 12a9 9 0 1 1-18 0a9 9 0 0 1 18 0z', 'M12 11v5.5', 'M12 7.5h.01'],
  'alert-triangle': ['M12 4L2.5 20h19z', 'M12 10v4.5', 'M12 17.3h.01'],
  tag: ['M12.5 3.5h8v8l-9 9-8-8z', 'M16.5 7.5h.01'],
  camera: [
    'M5 7.5h2.5L9 5h6l1.5 2.5H19a2 2 0 0 1 2 2V18a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V9.5a2 2 0 0 1 2-2z',
    'M15.5 13.5a3.5 3.5 0 1 1-7 0a3.5 3.5 0 0 1 7 0z',
  ],
  image: [
    'M5.5 3.5h13a2 2 0 0 1 2 2v13a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2v-13a2 2 0 0 1 2-2z',
    'M10 8.5a1.5 1.5 0 1 1-3 0a1.5 1.5 0 0 1 3 0z',
    'M4 18l5.5-5.5L13 16l2.5-2.5L20 18',
  ],
  music: [
    'M9 18V5.5L20 3.5V16',
    'M9 18a2.5 2.5 0 1 1-5 0a2.5 2.5 0 0 1 5 0z',
    'M20 16a2.5 2.5 0 1 1-5 0a2.5 2.5 0 0 1 5 0z',
  ],
  book: [
    'M12 6.5C10 5 7 4.5 3.5 4.5V18c3.5 0 6.5.5 8.5 2',
    'M12 6.5c2-1.5 5-2 8.5-2V18c-3.5 0-6.5.5-8.5 2',
    'M12 6.5V20',
  ],
  globe: [
    'M21 12a9 9 0 1 1-18 0a9 9 0 0 1 18 0z',
    'M3 12h18',
    'M12 3c2.7 2.5 4 5.5 4 9s-1.3 6.5-4 9c-2.7-2.5-4-5.5-4-9s1.3-6.5 4-9z',
  ],
  sun: [
    'M16 12a4 4 0 1 1-8 0a4 4 0 0 1 8 0z',
    'M12 2.5v2',
    'M12 19.5v2',
    'M2.5 12h2',
    'M19.5 12h2',
    'M5.3 5.3l1.4 1.4',
    'M17.3 17.3l1.4 1.4',
    'M5.3 18.7l1.4-1.4',
    'M17.3 6.7l1.4-1.4',
  ],
  moon: ['M20.5 14A8.7 8.7 0 1 1 10 3.5a7 7 0 0 0 10.5 10.5z'],
  bell: ['M6 16.5V11a6 6 0 0 1 12 0v5.5l1.5 1.5h-15z', 'M10 21h4'],
  link: [
    'M10 14a4 4 0 0 0 5.7 0l3.6-3.6a4 4 0 0 0-5.7-5.7L12.3 6',
    'M14 10a4 4 0 0 0-5.7 0l-3.6 3.6a4 4 0 0 0 5.7 5.7l1.3-1.3',
  ],
  file: ['M13.5 3.5H7a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9z', 'M13.5 3.5V9H19'],
  send: ['M21 3L10.5 13.5', 'M21 3l-6.5 18-4-7.5L3 9.5z'],
  sparkles: [
    'M10.5 5l1.9 5.1 5.1 1.9-5.1 1.9-1.9 5.1-1.9-5.1L3.5 12l5.1-1.9z',
    'M18.5 3v4',
    'M16.5 5h4',
    'M19 18v3',
    'M17.5 19.5h3',
  ],
  shield: ['M12 3l7.5 2.8v5.7c0 4.5-2.8 7.7-7.5 9.5-4.7-1.8-7.5-5-7.5-9.5V5.8z'],
  'trending-up': ['M3 17l6-6 4 4 8-8', 'M15 7h6v6'],
  inbox: ['M3.5 13l3-8h11l3 8v6.5h-17z', 'M3.5 13H9l1.2 2.5h3.6L15 13h5.5'],
  folder: [
    'M3.5 17.5v-11a1.5 1.5 0 0 1 1.5-1.5h4.5l2 2.5H19a1.5 1.5 0 0 1 1.5 1.5v8.5a2 2 0 0 1-2 2h-13a2 2 0 0 1-2-2z',
  ],
  settings: [
    'M4 7h8.5',
    'M16.5 7H20',
    'M16.5 7a2 2 0 1 1-4 0a2 2 0 0 1 4 0z',
    'M4 17h3.5',
    'M11.5 17H20',
    'M11.5 17a2 2 0 1 1-4 0a2 2 0 0 1 4 0z',
  ],
  filter: ['M3.5 5h17L14 12.5V18l-4 2v-7.5z'],
  list: ['M8.5 6h12', 'M8.5 12h12', 'M8.5 18h12', 'M4 6h.01', 'M4 12h.01', 'M4 18h.01'],
  grid: ['M4 4h6.5v6.5H4z', 'M13.5 4H20v6.5h-6.5z', 'M4 13.5h6.5V20H4z', 'M13.5 13.5H20V20h-6.5z'],
  archive: ['M3.5 4.5h17V9h-17z', 'M5 9v8.5a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V9', 'M10 13h4'],
  copy: [
    'M10.5 8.5h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2h-8a2 2 0 0 1-2-2v-8a2 2 0 0 1 2-2z',
    'M5.5 15.5a2 2 0 0 1-2-2v-8a2 2 0 0 1 2-2h8a2 2 0 0 1 2 2',
  ],
  refresh: ['M20 10A8.3 8.3 0 0 0 5 8L4 9.5', 'M4 4.5v5h5', 'M4 14a8.3 8.3 0 0 0 15 2l1-1.5', 'M20 19.5v-5h-5'],
  terminal: ['M5 7l5 5-5 5', 'M12.5 18H19'],
};

/**
 * An explicit undefined for `size` or `className` has the same effect as leaving it out, because
 * the defaults apply to both.
 */
export interface IconGlyphProps {
  /**
   * A plain string rather than an `IconName`, so names known only at run time can be passed. It
   * may be undefined but can't be left out.
   */
  readonly name: string | undefined;
  /** Pixels. */
  readonly size?: number | undefined;
  /**
   * Appended to the base classes without merging, so a conflicting class doesn't remove
   * `inline-block` or `shrink-0`. A text colour class also colours the strokes, and a CSS width or
   * height overrides `size`.
   */
  readonly className?: string | undefined;
}

/** A decorative icon in `currentColor`. Renders nothing for an unknown name. */
export function IconGlyph({ name, size = 16, className = '' }: IconGlyphProps): ReactNode {
  // `name` can be any string. A plain index would also find what objects inherit: "constructor"
  // would give a function, which has no `map`, and rendering would throw.
  const paths = name === undefined ? undefined : ownField(ICON_PATHS, name);
  // Returns before the SVG is created, so a miss takes up no space in the layout.
  if (!paths) return null;
  // The viewBox is fixed, so the line width scales with the icon: at 16 pixels, 2 units become 2 ×
  // 16 / 24, about 1.3 pixels. The round caps also draw the dots: the `h.01` in `info` is almost
  // no line, but its caps make it a dot 2 units wide. Each path string serves as its key, so an
  // icon must not list the same one twice.
  return (
    <svg
      className={`inline-block shrink-0 ${className}`}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2}
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      {paths.map(path => (
        <path key={path} d={path} />
      ))}
    </svg>
  );
}
