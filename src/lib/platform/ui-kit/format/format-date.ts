/** "Jun 15, 2025". Empty for a missing or invalid timestamp. */
export function formatDate(iso: string | null | undefined, locale: string): string {
  const date = new Date(iso ?? Number.NaN);
  if (Number.isNaN(date.getTime())) return '';
  return date.toLocaleDateString(locale, { year: 'numeric', month: 'short', day: 'numeric' });
}
