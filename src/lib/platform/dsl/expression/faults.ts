import { suggest } from '#base/nearest.ts';
import { parse } from './evaluate.ts';
import { ExpressionError } from './expression-error.ts';
import { ALLOWED_METHODS, BUILTINS, FILTERS, MATH_BUILTINS } from './library.ts';
import type { ExprNode, ExprNodeOf } from './parser.ts';
import { children } from './references.ts';

export interface DeclaredNames {
  /** The keys of the state that something in the document sets. */
  readonly state: ReadonlySet<string>;
  readonly collections: readonly string[];
  readonly queries: readonly string[];
}

/** What an expression may read. */
const NAMES = ['state', 'collection', 'query', 'queryState', 'this', '$', 'now', 'runtime', 'Math'];

/** What to write in place of JavaScript that isn't part of the language, by where in it the parser stops. */
const REPLACEMENTS = [
  { code: '===', stop: 2, help: 'write == for ===' },
  { code: '!==', stop: 2, help: 'write != for !==' },
  { code: '=>', stop: 0, help: 'write filter(this.done) for filter(item => item.done)' },
  { code: '?.', stop: 1, help: 'write . for ?.' },
  { code: '{{', stop: 1, help: 'leave out the braces, or put them around the whole' },
  { code: '?', stop: 0, help: 'a conditional inside another one needs brackets: a ? b : (c ? d : e)' },
];

/** The first reason why an expression yields nothing whatever the data is. */
export function expressionFault(source: string, declared: DeclaredNames): string | undefined {
  if (source.trim() === '') return undefined;
  try {
    return faultIn(parse(source), declared);
  } catch (error) {
    if (!(error instanceof ExpressionError)) throw error;
    const { message, pos = Number.NaN } = error;
    const help = REPLACEMENTS.find(({ code, stop }) => pos >= stop && source.startsWith(code, pos - stop))?.help;
    return `"${source}" is no expression: ${help ?? message}`;
  }
}

function faultIn(node: ExprNode, declared: DeclaredNames): string | undefined {
  const own = ownFault(node, declared);
  if (own !== undefined || node.kind === 'Identifier') return own;
  // The callee names a function or method, which has been checked.
  const inner = node.kind === 'Call' ? [...children(node.callee), ...node.args] : children(node);
  return inner.map(child => faultIn(child, declared)).find(fault => fault !== undefined);
}

function ownFault(node: ExprNode, { state, collections, queries }: DeclaredNames): string | undefined {
  switch (node.kind) {
    case 'Identifier': {
      const { name } = node;
      // It reads as a missing value does.
      if (name === 'undefined') return undefined;
      const place = collections.includes(name) ? 'collection' : queries.includes(name) && 'query';
      return place ? `"${name}" is unknown: did you mean "${place}.${name}"?` : unknownIn(NAMES, name);
    }
    case 'Member':
      if (isNamed(node.object, 'state')) return unsetIn(state, node.property);
      if (isNamed(node.object, 'collection')) return unknownIn(collections, node.property);
      return isNamed(node.object, 'query', 'queryState') ? unknownIn(queries, node.property) : undefined;
    case 'Call':
      return unknownIn(functionsFor(node), node.callee.kind === 'Member' ? node.callee.property : node.callee.name);
    case 'Pipe':
      return unknownIn([...FILTERS.keys()], node.filter);
    default:
      return undefined;
  }
}

function functionsFor({ callee }: ExprNodeOf<'Call'>): readonly string[] {
  if (callee.kind === 'Identifier') return [...BUILTINS.keys()];
  return [...(isNamed(callee.object, 'Math') ? MATH_BUILTINS : ALLOWED_METHODS).keys()];
}

const isNamed = (node: ExprNode, ...names: string[]): boolean =>
  node.kind === 'Identifier' && names.includes(node.name);

function unsetIn(state: ReadonlySet<string>, key: string): string | undefined {
  if (state.has(key)) return undefined;
  return `nothing sets "state.${key}": ${suggest(key, [...state], 'an input with this `bindTo`, or an action, should')}`;
}

function unknownIn(names: readonly string[], name: string): string | undefined {
  if (names.includes(name)) return undefined;
  return `"${name}" is unknown: ${suggest(name, names, `known here: ${names.join(', ') || 'none'}`)}`;
}
