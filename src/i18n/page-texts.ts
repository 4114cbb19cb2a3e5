/** The parts of the message catalogs that pages use. The others are texts of the service's web pages. */
export const PAGE_TEXTS = [
  'appCategories',
  'appRunner',
  'builder',
  'common',
  'console',
  'rarezaz',
  'runtime',
  'schedules',
  'thinking',
] as const;
