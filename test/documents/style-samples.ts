// Pages that use every component that the stylesheet restyles.
import type { ComponentNode } from '#platform/dsl/components/node.ts';

/**
 * Builds a node with its children as trailing arguments. They are spread last, so a children key
 * in props would be overwritten, and a node without any gets an empty array: node('Divider') gives
 * { type: 'Divider', children: [] }. The cast means that the compiler doesn't check props against
 * the component, so a misspelt prop goes unnoticed here.
 */
const node = (type: string, props: object = {}, ...children: ComponentNode[]) =>
  ({ type, ...props, children }) as ComponentNode;

/**
 * Without a variant the key is still present with the value undefined, which matters to code that
 * tests for keys rather than values. The same goes for button and badge.
 */
const text = (content: string, variant?: string) => node('Text', { content, variant });
const button = (label: string, variant?: string, size?: string) => node('Button', { label, variant, size });
/**
 * Sets a compact, centred layout. The modal calls node('Row', {}) instead, to show a row with none
 * of these props.
 */
const row = (...children: ComponentNode[]) => node('Row', { fit: 'content', align: 'center', gap: 'sm' }, ...children);
const grid = (columns: number, ...children: ComponentNode[]) => node('Grid', { columns }, ...children);
/**
 * The extra props come last, so they can add a hint, size or click action and would also win over
 * label and value.
 */
const stat = (label: string, value: string, props?: object) => node('Stat', { label, value, ...props });
const badge = (label: string, variant?: string) => node('Badge', { label, variant });

/**
 * Holds the keys that the samples read or bind to. The class with 0 places is there to match the
 * row tone of TABLE, and the empty array gives one table no rows. There is no sheet key, so the
 * modals' conditions, such as state.sheet == 'sm', don't hold until something sets it.
 */
export const SAMPLE_STATE = {
  level: 'Beginner',
  room: 'Studio A',
  view: 'week',
  notes: 'Bring an apron.',
  nothing: [],
  classes: [
    { name: 'Morning yoga', room: 'Studio A', places: 12 },
    { name: 'Wheel throwing', room: 'Workshop', places: 6 },
    { name: 'Life drawing', room: 'Attic', places: 0 },
    { name: 'Glazing', room: 'Workshop', places: 3 },
  ],
};

/**
 * The side navigation maps these to new objects with an icon and a badge, so the navbar and footer
 * keep the plain links.
 */
const LINKS = [
  { label: 'Classes', to: 'home' },
  { label: 'Rooms', to: '#rooms' },
  { label: 'Members', to: '#members' },
];

/**
 * The tone is looked up by the value of places: Life drawing has 0 and gets 'warning', while 12, 6
 * and 3 have no entry. The click handlers are present but hold no actions. The same object appears
 * in all three tabs of the web sample and in the desktop content, so a change to it shows up
 * everywhere.
 */
const TABLE = node('Table', {
  source: '{{ state.classes }}',
  onRowClick: [],
  rowTone: { field: 'places', map: { 0: 'warning' } },
  rowActions: ['primary', 'destructive', 'ghost'].map(variant => ({ label: 'Edit', variant, onClick: [] })),
});

/**
 * These are bare props rather than a node, so that FIELDS can add a label while the toolbar uses
 * them as they are. Both groups bind to level and so share one choice.
 */
const CHIPS = { variant: 'chips', bindTo: 'level', options: ['Beginner', 'Advanced'] };

/**
 * Kept as an array for callers to spread: in a grid of three columns the six fields fill two rows.
 * The inspector and the three modals reuse the same node objects, so treat them as read-only.
 */
const FIELDS = [
  node('TextInput', { label: 'Name', placeholder: 'Ada Moreno' }),
  node('TextInput', { label: 'Class', placeholder: 'Search', icon: 'search' }),
  node('Select', { label: 'Room', bindTo: 'room', options: ['Studio A', 'Workshop'] }),
  node('NumberInput', { label: 'Places', bindTo: 'places' }),
  node('RadioGroup', { label: 'Level', ...CHIPS }),
  node('Textarea', { label: 'Notes', bindTo: 'notes', rows: 2 }),
];

/**
 * A size is the third argument, so the last two must name their variant to reach it, even
 * 'primary'.
 */
const BUTTONS = row(
  button('Book'),
  button('Share', 'secondary'),
  button('Later', 'ghost'),
  button('Delete', 'destructive'),
  button('Small', 'secondary', 'sm'),
  button('Large', 'primary', 'lg'),
);

/**
 * One alert for each variant, with equal text, so that they differ in variant alone. The four fill
 * one row of a four-column grid.
 */
const ALERTS = ['info', 'success', 'warning', 'destructive'].map(variant =>
  node('Alert', { variant, title: 'Kiln day', description: 'Firing starts at nine.' }),
);

const EMPTY = node('EmptyState', { title: 'No bookings', description: 'Pick a class to begin.' });

/** The children of a web app's page. */
export const WEB_SAMPLE: ComponentNode[] = [
  node('Navbar', { brand: 'Riverside Studio', links: LINKS, sticky: false }, button('Sign up', 'secondary', 'sm')),
  node(
    'Hero',
    {
      eyebrow: 'Spring term',
      title: 'Make something',
      subtitle: 'Classes for the week ahead',
      background: 'mesh',
      motion: 'drift',
    },
    button('Book a place'),
    button('Timetable', 'secondary'),
  ),
  grid(
    3,
    stat('Booked', '184', { hint: 'of 240 places' }),
    stat('Revenue', '€2,480', { hint: 'this week' }),
    stat('Waiting', '5', { onClick: [{ type: 'ui.toast', message: 'Waiting' }] }),
    stat('Rooms', '4'),
    stat('Rating', '4.9', { size: 'lg', hint: 'from 92 members' }),
  ),
  node(
    'Section',
    { title: 'This week', variant: 'plain' },
    grid(
      3,
      node(
        'Card',
        { title: 'Wheel throwing', description: 'Six places left', image: '', imageAspect: 'banner' },
        button('Book'),
      ),
      node(
        'Card',
        { title: 'Life drawing', description: 'In the attic', tone: 'muted' },
        stat('Places', '12'),
        text('Bring charcoal.'),
      ),
      node(
        'Card',
        { title: 'Season pass', description: 'Every class, all term', tone: 'primary' },
        stat('Price', '€120'),
        row(badge('New'), badge('Open', 'success')),
        row(button('Buy'), button('Ask', 'secondary')),
      ),
    ),
  ),
  node('Section', { title: 'Book a place' }, grid(3, ...FIELDS), BUTTONS),
  node(
    'Section',
    { title: 'Notices', variant: 'band' },
    grid(4, ...ALERTS),
    row(
      badge('Draft'),
      badge('Paid', 'success'),
      badge('Due', 'warning'),
      badge('Late', 'destructive'),
      badge('Sent', 'info'),
    ),
    node('Progress', { label: 'Term', value: 62 }),
  ),
  node('Tabs', { tabs: ['Classes', 'Rooms', 'Teachers'].map(label => ({ label, children: [TABLE] })) }),
  node('Divider'),
  node('Heading', { content: 'Open studio', level: 1, size: 'display' }),
  grid(
    2,
    node(
      'Column',
      { gap: 'sm' },
      ...[1, 2, 3, 4].map(level => node('Heading', { content: `Heading ${level}`, level })),
      text('Members may use the workshop on any evening when no class is running.', 'muted'),
    ),
    node(
      'Column',
      {},
      node('List', { source: '{{ state.classes }}', gap: 'sm' }, text('{{ this.name }}')),
      node('TextInput', { placeholder: 'Find a class', icon: 'search', size: 'lg' }),
    ),
  ),
  EMPTY,
  node('Footer', { links: LINKS, copyright: 'Riverside Studio' }),
];

/** A web app's page with side navigation. */
export const SIDE_NAV_SAMPLE: ComponentNode[] = [
  node(
    'SideNav',
    { brand: 'Riverside Studio', links: LINKS.map(link => ({ ...link, icon: 'star', badge: '3' })) },
    node('Hero', { eyebrow: 'Members', title: 'Welcome back', background: 'gradient', align: 'left' }),
    node('Divider', { label: 'Today' }),
    node(
      'List',
      { source: '{{ state.classes }}', columns: 2 },
      node('Card', { title: '{{ this.name }}' }, button('Book')),
    ),
    node('List', { source: '{{ state.classes }}', layout: 'rail' }, node('Card', { title: '{{ this.room }}' })),
    node('List', { source: '{{ state.classes }}', layout: 'masonry' }, node('Card', { title: '{{ this.room }}' })),
  ),
];

/**
 * Each entry is a list of nodes that fits the parameter of desktopSample, which places it in the
 * window ahead of the modals. In split, the text area and the text beside it use the same notes
 * key, so both start from the same sentence.
 */
export const DESKTOP_CONTENT = {
  padded: [
    ...[1, 2, 3, 4].map(level => node('Heading', { content: `Heading ${level}`, level })),
    node('Section', { title: 'Book a place' }, grid(3, ...FIELDS), BUTTONS),
    node('Section', { title: 'Notices', variant: 'plain' }, grid(4, ...ALERTS)),
    TABLE,
    node('Table', { source: '{{ state.nothing }}' }),
    EMPTY,
  ],
  table: [TABLE],
  editor: [node('Textarea', { bindTo: 'notes' })],
  map: [node('Map')],
  richText: [node('RichTextEditor', { bindTo: 'notes' })],
  split: [node('SplitPane', {}, node('Textarea', { bindTo: 'notes' }), text('{{ state.notes }}'))],
  chat: [node('ChatPanel', { agent: 'assistant', suggestions: [{ label: 'What is on today?' }] })],
};

/** A desktop app's window. The state key "sheet" opens the modal of that size. */
export const desktopSample = (content: readonly ComponentNode[]): ComponentNode[] => [
  node(
    'WindowShell',
    {
      toolbar: [
        node(
          'Toolbar',
          { title: 'Classes', search: { bindTo: 'query' } },
          node('RadioGroup', CHIPS),
          node('LanguageSwitcher', {}),
          button('New'),
        ),
      ],
      sidebar: [
        node('SourceList', {
          bindTo: 'view',
          items: ['day', 'week'].map(value => ({
            value,
            label: `This ${value}`,
            icon: 'calendar',
            count: 4,
            group: 'Plan',
          })),
        }),
      ],
      inspector: [node('Inspector', { title: 'Glazing', sections: [{ label: 'Booking', children: FIELDS }] })],
      statusBar: [node('StatusBar', {}, text('4 classes', 'muted'))],
    },
    ...content,
    ...['sm', 'md', 'lg'].map(size =>
      node(
        'Modal',
        { open: `state.sheet == '${size}'`, size, title: 'New booking', onClose: [] },
        text('The member gets an email.'),
        ...FIELDS,
        node('Row', {}, button('Save'), button('Cancel', 'secondary'), { ...button('Delete'), showIf: 'false' }),
      ),
    ),
  ),
];
