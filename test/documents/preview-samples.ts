import type { DesignPreviewContent } from '#platform/dsl/document/design-proposals.ts';

/** Sample content of a design proposal with every optional field. */
export const FULL_SAMPLE: DesignPreviewContent = {
  title: 'Riverside Studio',
  subtitle: 'Classes, rooms and bookings for the week ahead',
  stats: [
    { label: 'Booked', value: '18 / 40' },
    { label: 'Revenue', value: '€2,480' },
    { label: 'Waiting', value: '5' },
  ],
  listTitle: 'This week',
  items: [
    { title: 'Morning yoga', detail: '9:00 · Studio A, €12', tag: 'Yoga' },
    { title: 'Wheel throwing', detail: 'Mara · six places left, €35', tag: 'Pottery' },
    { title: 'Life drawing', detail: '14:00 · Bring charcoal', tag: 'Drawing' },
    { title: 'Evening stretch', detail: 'Jonas · all levels, €10', tag: 'Yoga' },
    { title: 'Glazing', detail: 'Ines · kiln on Friday', tag: 'Pottery' },
    { title: 'Open studio', detail: '16:00 · Members only', tag: 'Drawing' },
  ],
  formTitle: 'Book a place',
  inputPlaceholder: 'Search classes',
  primaryAction: 'Book',
  secondaryAction: 'Share',
  navItems: ['Classes', 'Rooms', 'Members'],
};

/** The least that a proposal may hold. */
export const MINIMAL_SAMPLE: DesignPreviewContent = {
  title: 'Notes',
  items: [{ title: 'Plan' }, { title: 'Ship' }],
  primaryAction: 'Add',
};
