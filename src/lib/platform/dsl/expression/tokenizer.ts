/*
 * Cuts expression source into a flat list of tokens in one pass from left to right. Each round of
 * the loop skips a space, emits a token and moves the shared position past it, or throws an error
 * with the offset. Grammar isn't checked here, so "1.2.3" passes as a single number token.
 */
import { ExpressionError } from './expression-error.ts';

export type TokenType = 'STRING' | 'NUMBER' | 'IDENT' | 'OP' | 'PUNCT' | 'EOF';

export interface Token {
  readonly type: TokenType;
  /** A string's content with its escapes resolved; every other token as written. */
  readonly value: string;
  /** Offset of the token's first character in the source. */
  readonly pos: number;
}

const SPACE = ' \t\n\r';
const IDENT_START = /[A-Za-z_$]/;
const IDENT = /[A-Za-z0-9_$]*/y;
const NUMBER = /[0-9.]*/y;
/**
 * Tried before the single characters. A lone "=" is in neither list, so "a === 1" yields "==" and
 * then throws at the third "=".
 */
const PAIRS = new Set(['==', '!=', '<=', '>=', '&&', '||', '??']);
const OPERATORS = '+-*/%<>!';
const PUNCTUATION = '().,?:|[]{}';

/** Splits an expression into tokens; the last one is always EOF. */
export function tokenize(source: string): Token[] {
  const tokens: Token[] = [];
  let at = 0;

  // `pos` takes the old position before `at` moves on. Strings pass their own `end`, as quotes and
  // escapes make the source longer than the value.
  const emit = (type: TokenType, value: string, end = at + value.length) => {
    tokens.push({ type, value, pos: at });
    at = end;
  };

  while (at < source.length) {
    const char = source.charAt(at);
    if (SPACE.includes(char)) at++;
    else if (char === '"' || char === "'") {
      const { text, end } = readString(source, at);
      emit('STRING', text, end);
    } else if (char >= '0' && char <= '9') emit('NUMBER', run(NUMBER, source, at));
    else if (IDENT_START.test(char)) emit('IDENT', run(IDENT, source, at));
    else if (PAIRS.has(source.slice(at, at + 2))) emit('OP', source.slice(at, at + 2));
    else if (OPERATORS.includes(char)) emit('OP', char);
    else if (PUNCTUATION.includes(char)) emit('PUNCT', char);
    else throw new ExpressionError(`Unexpected character '${String.fromCodePoint(source.codePointAt(at) ?? 0)}'`, at);
  }
  emit('EOF', '');
  return tokens;
}

/** The characters from `at` on that a sticky pattern accepts. */
function run(pattern: RegExp, source: string, at: number): string {
  // A sticky pattern matches exactly at `lastIndex`, which it keeps between calls, so it is set
  // each time.
  pattern.lastIndex = at;
  return pattern.exec(source)?.[0] ?? '';
}

function readString(source: string, start: number): { text: string; end: number } {
  const quote = source[start];
  let text = '';
  let from = start + 1;
  for (let at = from; at < source.length; at++) {
    const char = source[at];
    if (char === quote) return { text: text + source.slice(from, at), end: at + 1 };
    if (char !== '\\') continue;
    // Stepping over the escaped character keeps an escaped quote from ending the string. After a
    // final backslash, charAt gives "" and the loop runs out into the error below.
    text += source.slice(from, at) + escaped(source.charAt(++at));
    from = at + 1;
  }
  throw new ExpressionError('Unterminated string', start);
}

/**
 * Any other character stands for itself, so an escaped quote or backslash loses only its
 * backslash.
 */
function escaped(char: string): string {
  if (char === 'n') return '\n';
  return char === 't' ? '\t' : char;
}
