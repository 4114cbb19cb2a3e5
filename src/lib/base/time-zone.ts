/** The system's IANA time zone. Asking `Temporal` is instant, while the first use of `DateTimeFormat` delays a window. */
export const systemTimeZone = (): string =>
  globalThis.Temporal?.Now.timeZoneId() ?? Intl.DateTimeFormat().resolvedOptions().timeZone;
