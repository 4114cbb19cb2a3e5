/*
 * Turns a list of tokens into a syntax tree by recursive descent, one method per level of binding.
 * Control goes from `parseExpr` through conditional, pipe, binary, unary and postfix to
 * `parsePrimary`, and brackets lead back to `parseExpr`. The methods share the position `pos`,
 * which moves forward and is never set back, so each choice rests on the next token. The first
 * error ends the parse by throwing, and an instance serves for one parse.
 */
import { ExpressionError } from './expression-error.ts';
import type { Token, TokenType } from './tokenizer.ts';

export type BinaryOperator = '??' | '||' | '&&' | '==' | '!=' | '<' | '<=' | '>' | '>=' | '+' | '-' | '*' | '/' | '%';

/**
 * The fields of each kind of node. `ExprNodeOf` adds the `kind` that tells them apart, and
 * `ExprNode` is the union of all, so a new kind starts with an entry here.
 */
interface NodeFields {
  Literal: { readonly value: string | number | boolean | null };
  Identifier: { readonly name: string };
  Member: { readonly object: ExprNode; readonly property: string };
  Index: { readonly object: ExprNode; readonly index: ExprNode };
  /**
   * Just a name or a member can be called, so a callee always has a name to look up.
   */
  Call: { readonly callee: ExprNodeOf<'Identifier'> | ExprNodeOf<'Member'>; readonly args: readonly ExprNode[] };
  Unary: { readonly op: '!' | '-'; readonly arg: ExprNode };
  Binary: { readonly op: BinaryOperator; readonly left: ExprNode; readonly right: ExprNode };
  Ternary: { readonly cond: ExprNode; readonly then: ExprNode; readonly else: ExprNode };
  Pipe: { readonly left: ExprNode; readonly filter: string };
  /**
   * A list keeps the written order and repeated keys.
   */
  ObjectLiteral: { readonly entries: readonly { readonly key: string; readonly value: ExprNode }[] };
  ArrayLiteral: { readonly elements: readonly ExprNode[] };
}

export type ExprKind = keyof NodeFields;
export type ExprNodeOf<K extends ExprKind> = { readonly kind: K } & NodeFields[K];
/** The syntax tree of one expression. Trees are shared by all evaluations of a string and never change. */
export type ExprNode = { [K in ExprKind]: ExprNodeOf<K> }[ExprKind];

/**
 * `null` is one of the values, so a lookup must be compared with undefined to tell whether a word
 * is a keyword.
 */
const KEYWORDS: ReadonlyMap<string, boolean | null> = new Map([
  ['true', true],
  ['false', false],
  ['null', null],
]);

/** How tightly each operator binds its operands. All are left-associative. */
const PRECEDENCE: Readonly<Record<BinaryOperator, number>> = {
  '??': 1,
  '||': 2,
  '&&': 3,
  '==': 4,
  '!=': 4,
  '<': 5,
  '<=': 5,
  '>': 5,
  '>=': 5,
  '+': 6,
  '-': 6,
  '*': 7,
  '/': 7,
  '%': 7,
};

/** Deeper nesting is never hand-written and would overflow the stack. */
const MAX_NESTING = 100;

export class Parser {
  readonly tokens: readonly Token[];
  pos = 0;
  #nesting = 0;

  constructor(tokens: readonly Token[]) {
    this.tokens = tokens;
  }

  /** Parses the tokens as one whole expression. */
  parse(): ExprNode {
    const root = this.parseExpr();
    // `parseExpr` stops at the first token it can't use. Without this check `12px` would parse as
    // 12.
    if (!this.match('EOF')) throw this.#unexpected();
    return root;
  }

  /**
   * Beyond the end it keeps returning the last token, so the list must not be empty and must end
   * with `EOF`.
   */
  peek(offset = 0): Token {
    return (this.tokens[this.pos + offset] ?? this.tokens.at(-1)) as Token;
  }

  next(): Token {
    const token = this.peek();
    this.pos++;
    return token;
  }

  match(type: TokenType, value?: string): boolean {
    const token = this.peek();
    // The type counts as well as the value: the string `')'` closes no bracket.
    return token.type === type && (value === undefined || token.value === value);
  }

  consume(type: TokenType, value?: string): Token {
    if (this.match(type, value)) return this.next();
    const token = this.peek();
    const wanted = value === undefined ? type : `'${value}'`;
    const got = token.type === 'EOF' ? 'end of expression' : `'${token.value}'`;
    throw new ExpressionError(`Expected ${wanted} but got ${got}`, token.pos);
  }

  parseExpr(): ExprNode {
    return this.#nested(() => this.parseTernary());
  }

  /** Condition and branches are pipes: a conditional inside another one needs parentheses. */
  parseTernary(): ExprNode {
    const cond = this.parsePipe();
    if (!this.#skip('?')) return cond;
    const then = this.parsePipe();
    this.consume('PUNCT', ':');
    // The branch is a pipe, so in `a ? b : c ? d : e` the second `?` is left over and `parse`
    // rejects it at that offset.
    return { kind: 'Ternary', cond, then, else: this.parsePipe() };
  }

  parsePipe(): ExprNode {
    let left = this.parseBinary(1);
    // Pipes bind more loosely than any binary operator: `a + b | upper` applies the filter to the
    // sum. Keywords are identifiers to the tokenizer, so `true` can be a filter name.
    while (this.#skip('|')) left = { kind: 'Pipe', left, filter: this.consume('IDENT').value };
    return left;
  }

  /** Operands joined by operators that bind at least as tightly as `precedence`. */
  parseBinary(precedence: number): ExprNode {
    let left = this.parseUnary();
    for (;;) {
      const { type, value } = this.peek();
      // `!` is an operator token too, but has no precedence and ends the operand list.
      if (type !== 'OP' || !Object.hasOwn(PRECEDENCE, value)) return left;
      const op = value as BinaryOperator;
      if (PRECEDENCE[op] < precedence) return left;
      this.next();
      // The + 1 makes operators left-associative. In `a - b - c`, the right side is parsed at 7
      // and stops after `b`, since the second `-` has 6; the loop then takes `a - b` as its left
      // side.
      left = { kind: 'Binary', op, left, right: this.parseBinary(PRECEDENCE[op] + 1) };
    }
  }

  parseUnary(): ExprNode {
    if (!this.match('OP', '!') && !this.match('OP', '-')) return this.parsePostfix();
    const op = this.next().value as '!' | '-';
    // Each sign recurses without passing through `parseExpr`, so it has to count as a level
    // itself.
    return { kind: 'Unary', op, arg: this.#nested(() => this.parseUnary()) };
  }

  parsePostfix(): ExprNode {
    let object = this.parsePrimary();
    for (;;) {
      if (this.#skip('.')) {
        const callee: ExprNode = { kind: 'Member', object, property: this.consume('IDENT').value };
        // The parenthesis is tried right after a member name, so `xs[0](1)` isn't a call and fails
        // as an unexpected token.
        object = this.#skip('(') ? { kind: 'Call', callee, args: this.#parseArguments() } : callee;
      } else if (this.#skip('[')) {
        object = { kind: 'Index', object, index: this.parseExpr() };
        this.consume('PUNCT', ']');
      } else {
        return object;
      }
    }
  }

  parsePrimary(): ExprNode {
    const { type, value } = this.peek();
    if (type === 'NUMBER' || type === 'STRING') {
      this.next();
      // `Number` reads `007` as 7 and `1.2.3` as NaN, without an error.
      return { kind: 'Literal', value: type === 'NUMBER' ? Number(value) : value };
    }
    if (type === 'IDENT') {
      this.next();
      const literal = KEYWORDS.get(value);
      // Returns before looking for a parenthesis, so `true(1)` fails.
      if (literal !== undefined) return { kind: 'Literal', value: literal };
      const callee: ExprNode = { kind: 'Identifier', name: value };
      return this.#skip('(') ? { kind: 'Call', callee, args: this.#parseArguments() } : callee;
    }
    if (this.#skip('(')) {
      const inner = this.parseExpr();
      this.consume('PUNCT', ')');
      // Parentheses leave no node of their own. A name inside them can't be called afterwards:
      // `(f)(x)` fails at the second one.
      return inner;
    }
    if (this.#skip('[')) return { kind: 'ArrayLiteral', elements: this.#parseItems(']', () => this.parseExpr()) };
    if (this.#skip('{')) return { kind: 'ObjectLiteral', entries: this.#parseItems('}', () => this.#parseEntry()) };
    throw this.#unexpected();
  }

  /** Arguments after the opening parenthesis. Unlike literals, they allow no trailing comma. */
  #parseArguments(): ExprNode[] {
    const args: ExprNode[] = [];
    if (this.#skip(')')) return args;
    // After a comma another expression must follow, so `f(a,)` fails at the parenthesis.
    do args.push(this.parseExpr());
    while (this.#skip(','));
    this.consume('PUNCT', ')');
    return args;
  }

  /** The items of a list or record literal up to its closing bracket. */
  #parseItems<T>(close: ']' | '}', parseItem: () => T): T[] {
    const items: T[] = [];
    // Testing for the bracket before each item allows an empty literal and a trailing comma, while
    // `[,]` fails in `parseItem`.
    while (!this.match('PUNCT', close)) {
      items.push(parseItem());
      // Without a comma the list must end: `{a: 1 b: 2}` fails in `consume` with "Expected '}' but
      // got 'b'".
      if (!this.#skip(',')) break;
    }
    this.consume('PUNCT', close);
    return items;
  }

  #parseEntry(): { key: string; value: ExprNode } {
    // The token is taken before its type is known, so its own offset is kept for the error.
    const { type, value: key, pos } = this.next();
    if (type !== 'IDENT' && type !== 'STRING') throw new ExpressionError(`Expected object key but got '${key}'`, pos);
    this.consume('PUNCT', ':');
    return { key, value: this.parseExpr() };
  }

  #skip(punctuation: string): boolean {
    const found = this.match('PUNCT', punctuation);
    if (found) this.pos++;
    return found;
  }

  #nested<T>(parse: () => T): T {
    // The whole expression is level 1, so a name in 99 pairs of parentheses still parses and one
    // in 100 pairs throws. A throw leaves the count raised, which is harmless as the parse is
    // over.
    if (++this.#nesting > MAX_NESTING) {
      throw new ExpressionError('Expression is nested too deeply', this.peek().pos);
    }
    const result = parse();
    this.#nesting--;
    return result;
  }

  #unexpected(): ExpressionError {
    const { value, pos } = this.peek();
    return new ExpressionError(`Unexpected token '${value}'`, pos);
  }
}
