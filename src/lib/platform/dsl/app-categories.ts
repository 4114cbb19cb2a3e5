/** The gallery categories of the service, in display order. */
export const APP_CATEGORIES = [
  'productivity',
  'learning',
  'finance',
  'health',
  'life',
  'food',
  'travel',
  'social',
  'entertainment',
  'games',
  'creativity',
  'tools',
] as const;
export type AppCategory = (typeof APP_CATEGORIES)[number];
