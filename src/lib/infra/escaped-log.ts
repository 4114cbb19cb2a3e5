import { format } from 'node:util';

/**
 * Escapes control characters in all that the host logs. Much of it quotes apps, whose texts could otherwise set the
 * terminal's title or the clipboard.
 */
export function escapeLog(): void {
  for (const level of ['log', 'warn', 'error'] as const) {
    const print = console[level];
    console[level] = (...args) => print('%s', format(...args).replace(/[^\P{Cc}\n\t]/gu, escapeCharacter));
  }
}

const escapeCharacter = (character: string): string => `\\x${character.charCodeAt(0).toString(16).padStart(2, '0')}`;
