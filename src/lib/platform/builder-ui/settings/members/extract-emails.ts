import { MAX_INVITE_EMAILS } from '#rarezaz/shared/app-console.ts';

/** A run of characters without white space, separators, quotes or brackets. */
const TOKEN = /[^\s<>,;，；、"'()]+/g;
const SEPARATOR = /[\n,;，；、]/;
const FULL_STOPS = new Set(['.', '。']);

/**
 * The distinct addresses in a pasted text, ignoring case. The service validates them.
 * Runs in linear time: a pattern such as `TOKEN@TOKEN` or `\.+$` would backtrack quadratically on a long paste.
 */
export function extractEmails(text: string): string[] {
  const found = new Map<string, string>();
  for (const [token] of text.matchAll(TOKEN)) {
    if (!token.slice(1, -1).includes('@')) continue;
    const email = withoutFullStops(token);
    found.getOrInsert(email.toLowerCase(), email);
    if (found.size === MAX_INVITE_EMAILS) break;
  }
  return [...found.values()];
}

/** What is left of the text, one entry a line, without these addresses and the names beside them. */
export function withoutEmails(text: string, emails: readonly string[]): string {
  const removed = new Set(emails.map(email => email.toLowerCase()));
  const entries = text.split(SEPARATOR).map(entry => {
    const tokens = entry.match(TOKEN) ?? [];
    const rest = tokens.filter(token => !removed.has(withoutFullStops(token).toLowerCase()));
    if (rest.length === tokens.length) return entry.trim();
    const hasMistypedAddress = rest.some(token => /[@.]/.test(withoutFullStops(token)));
    return hasMistypedAddress ? rest.join(' ') : '';
  });
  return entries.filter(entry => entry.search(TOKEN) >= 0).join('\n');
}

function withoutFullStops(token: string): string {
  let end = token.length;
  while (FULL_STOPS.has(token.charAt(end - 1))) end--;
  return token.slice(0, end);
}
