import { MAX_INVITE_EMAILS } from '#rarezaz/shared/app-console.ts';

/** A run of characters without white space, separators, quotes or brackets. */
const TOKEN = /[^\s<>,;，；、"'()]+/g;
const FULL_STOPS = new Set(['.', '。']);

/**
 * The distinct addresses in a pasted text, ignoring case. The service validates them.
 * Runs in linear time: a pattern such as `TOKEN@TOKEN` or `\.+$` would backtrack quadratically on a long paste.
 */
export function extractEmails(text: string): string[] {
  const found = new Map<string, string>();
  for (const [token] of text.matchAll(TOKEN)) {
    if (!token.slice(1, -1).includes('@')) continue;
    let end = token.length;
    while (FULL_STOPS.has(token.charAt(end - 1))) end--;
    const email = token.slice(0, end);
    found.getOrInsert(email.toLowerCase(), email);
    if (found.size === MAX_INVITE_EMAILS) break;
  }
  return [...found.values()];
}
