/*
 * Tests the parser together with the real tokenizer, from source text to tree or error. The first
 * table compares trees as text: `show` puts parentheses around each operator, conditional and
 * pipe, so a wrong grouping changes the string. The second table gives sources that must fail,
 * with the exact message and offset. Those offsets matter beyond the message, because faults.ts
 * uses them to recognize foreign syntax.
 */
import { expect, test } from 'vitest';
import { ExpressionError } from './expression-error.ts';
import { type ExprNode, Parser } from './parser.ts';
import { tokenize } from './tokenizer.ts';

/**
 * A parser keeps its position, so each source needs a new one.
 */
const parse = (source: string) => new Parser(tokenize(source)).parse();

/** Prints a tree fully parenthesized. */
function show(node: ExprNode): string {
  switch (node.kind) {
    case 'Literal':
      // JSON keeps the string '1' apart from the number 1, but writes NaN as null.
      return JSON.stringify(node.value);
    case 'Identifier':
      return node.name;
    case 'Member':
      // Member, index and call print without parentheses. In `(-a.b[0])` this shows that the sign
      // applies to the whole chain.
      return `${show(node.object)}.${node.property}`;
    case 'Index':
      return `${show(node.object)}[${show(node.index)}]`;
    case 'Call':
      return `${show(node.callee)}(${node.args.map(show).join(', ')})`;
    case 'Unary':
      return `(${node.op}${show(node.arg)})`;
    case 'Binary':
      return `(${show(node.left)} ${node.op} ${show(node.right)})`;
    case 'Ternary':
      return `(${show(node.cond)} ? ${show(node.then)} : ${show(node.else)})`;
    case 'Pipe':
      return `(${show(node.left)} | ${node.filter})`;
    case 'ObjectLiteral':
      return `{${node.entries.map(({ key, value }) => `${key}: ${show(value)}`).join(', ')}}`;
    case 'ArrayLiteral':
      return `[${node.elements.map(show).join(', ')}]`;
  }
}

// Each row holds a source and its printed tree. In `a - b - c * d % e`, equal precedence groups to
// the left, and `*` and `%` bind before `-`.
test.each([
  ['a ?? b || c && d', '(a ?? (b || (c && d)))'],
  ['a || b ?? c', '((a || b) ?? c)'],
  ['a - b - c * d % e', '((a - b) - ((c * d) % e))'],
  ['a < b == c >= d + 1', '((a < b) == (c >= (d + 1)))'],
  ['-a.b[0] * --c', '((-a.b[0]) * (-(-c)))'],
  ['!xs.includes(x) == y', '((!xs.includes(x)) == y)'],
  ['a | upper ? b | lower : c | x | true', '((a | upper) ? (b | lower) : ((c | x) | true))'],
  ['a ? b : (c ? d : e)', '(a ? b : (c ? d : e))'],
  ['f(a ? 1 : 2)[a ? 1 : 2].null(3).x', 'f((a ? 1 : 2))[(a ? 1 : 2)].null(3).x'],
  ["{'x y': 1, null: [1, 2,], a: {},}", '{x y: 1, null: [1, 2], a: {}}'],
  [`'it\\'s "a\\qb"\\n\\t\\\\' + "x\ny"`, JSON.stringify('it\'s "aqb"\n\t\\').replace(/.*/, '($& + "x\\ny")')],
  ['007 + 1. + $x_1', '((7 + 1) + $x_1)'],
  ['1.2.3', 'null'], // not a number, which JSON writes as null
  ['true.x', 'true.x'],
])('%s', (source, tree) => {
  expect(show(parse(source))).toBe(tree);
});

// Each row holds a source, the message and the offset, counted from 0, of the token or character
// at fault. At the end of the source it is the length, as in `f(a` with 3.
test.each([
  ['', "Unexpected token ''", 0],
  ["x + 'a", 'Unterminated string', 4],
  ["'a\\", 'Unterminated string', 0],
  ['a = 1', "Unexpected character '='", 2],
  ['a === b', "Unexpected character '='", 4],
  ['a\u00a0b', "Unexpected character '\u00a0'", 1],
  ['1 + 😀', "Unexpected character '😀'", 4],
  ['.5', "Unexpected token '.'", 0],
  ['12px', "Unexpected token 'px'", 2],
  ['a ? b : c ? d : e', "Unexpected token '?'", 10],
  ['a ? b ? c : d : e', "Expected ':' but got '?'", 6],
  ["x | 'upper'", "Expected IDENT but got 'upper'", 4],
  ['x |', 'Expected IDENT but got end of expression', 3],
  ["xs | map: 'name'", "Unexpected token ':'", 8],
  ['a.0.1', "Expected IDENT but got '0.1'", 2],
  ['(f)(x)', "Unexpected token '('", 3],
  ['true(1)', "Unexpected token '('", 4],
  ['f(a,)', "Unexpected token ')'", 4],
  ['f(a', "Expected ')' but got end of expression", 3],
  ['[,]', "Unexpected token ','", 1],
  ['{a: 1 b: 2}', "Expected '}' but got 'b'", 6],
  ['{1: 2}', "Expected object key but got '1'", 1],
  ["a ')'", "Unexpected token ')'", 2],
])('%s fails', (source, message, pos) => {
  // `objectContaining` compares the two fields but not the class, hence the second check.
  expect(() => parse(source)).toThrow(expect.objectContaining({ message, pos }));
  expect(() => parse(source)).toThrow(ExpressionError);
});
