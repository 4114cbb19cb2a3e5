/*
 * Finds mistakes in an expression from its syntax tree, without evaluating it. `expressionFault`
 * parses the source and turns a syntax error into advice; a tree is walked by `faultIn`, which
 * asks `ownFault` about a node before its children. Names are looked up in the declared names and
 * in the tables of the library, so a function added there is known here too, but needs an entry in
 * `ARGUMENT_COUNTS` unless it takes one argument. Checks return a message, or undefined for no
 * fault.
 */
import { suggest } from '#base/nearest.ts';
import { ownField } from '#base/records.ts';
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
  /**
   * Also called with a collection that isn't declared: in `collection.itms.x`, the outer member is
   * checked before `collection.itms` is.
   */
  readonly fieldsOf: (collection: string) => readonly string[];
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

/** How many arguments a function or method uses, if not one. */
const ARGUMENT_COUNTS: Readonly<Record<string, number>> = {
  ...{ random: 0, count: 0, first: 0, last: 0, length: 0, toLowerCase: 0, toUpperCase: 0, trim: 0 },
  ...{ randomInt: 2, pow: 2, min: Number.POSITIVE_INFINITY, max: Number.POSITIVE_INFINITY },
};

/** What to write for what the other arguments were meant to do. */
const ARGUMENT_HELP: Readonly<Record<string, string>> = {
  range: ': range(5).map(this.value + 1) counts from 1 to 5',
  random: ': randomInt(1, 7) gives 1 to 6',
  count: ': filter(this.done).count counts some rows',
  round: ': Math.round(x * 100) / 100 keeps two decimals',
};

/** The first reason why an expression yields nothing, or not what it says, whatever the data is. */
export function expressionFault(source: string, declared: DeclaredNames): string | undefined {
  // The parser would reject a blank source with "Unexpected token ''".
  if (source.trim() === '') return undefined;
  try {
    return faultIn(parse(source), declared);
  } catch (error) {
    if (!(error instanceof ExpressionError)) throw error;
    // Without a position, NaN makes `pos >= stop` false, so the error's own message is used.
    const { message, pos = Number.NaN } = error;
    // In `a === b` the tokenizer stops at offset 4, the third `=`; 4 - 2 is 2, where `===` starts.
    // `pos >= stop` is needed because `startsWith` treats a negative start as 0.
    const help = REPLACEMENTS.find(({ code, stop }) => pos >= stop && source.startsWith(code, pos - stop))?.help;
    return `"${source}" is no expression: ${help ?? message}`;
  }
}

function faultIn(node: ExprNode, declared: DeclaredNames): string | undefined {
  const own = ownFault(node, declared);
  if (own !== undefined || node.kind === 'Identifier') return own;
  // The callee names a function or method, which has been checked.
  const inner = node.kind === 'Call' ? [...children(node.callee), ...node.args] : children(node);
  // The callee itself is left out because `range` in `range(3)` would fail as an unknown name. Its
  // receiver is still checked.
  return inner.map(child => faultIn(child, declared)).find(fault => fault !== undefined);
}

function ownFault(node: ExprNode, declared: DeclaredNames): string | undefined {
  const { state, collections, queries } = declared;
  switch (node.kind) {
    case 'Identifier':
      return nameFault(node.name, declared);
    case 'Member':
      // These match one level: in `state.a.b` the outer member passes, and `state.a` is checked as
      // its child.
      if (isNamed(node.object, 'state')) return unsetIn(state, node.property);
      if (isNamed(node.object, 'collection')) return unknownIn(collections, node.property);
      if (isNamed(node.object, 'query', 'queryState')) return unknownIn(queries, node.property);
      return rowsFault(node, declared);
    case 'Call':
      // The name goes first, since `argumentFault` assumes one argument for a name it has no count
      // for.
      return unknownIn(functionsFor(node), functionName(node)) ?? argumentFault(node, declared);
    case 'Pipe':
      return unknownIn([...FILTERS.keys()], node.filter);
    default:
      return undefined;
  }
}

function nameFault(name: string, { state, collections, queries, fieldsOf }: DeclaredNames): string | undefined {
  // It reads as a missing value does.
  if (name === 'undefined' || NAMES.includes(name)) return undefined;
  // The keys are the prefixes to write, in the order in which the message offers them. A name that
  // is both a collection and a query gets `"collection.orders" or "query.orders"`.
  const places = {
    collection: collections.includes(name),
    query: queries.includes(name),
    state: state.has(name),
    this: collections.some(collection => fieldsOf(collection).includes(name)),
  };
  const meant = Object.entries(places).flatMap(([place, hasName]) => (hasName ? `"${place}.${name}"` : []));
  return meant.length > 0 ? `"${name}" is unknown: did you mean ${meant.join(' or ')}?` : unknownIn(NAMES, name);
}

function functionsFor({ callee }: ExprNodeOf<'Call'>): readonly string[] {
  if (callee.kind === 'Identifier') return [...BUILTINS.keys()];
  // Any receiver but a bare `Math` is taken to be a list or text, as its type isn't known before
  // evaluation.
  return [...(isNamed(callee.object, 'Math') ? MATH_BUILTINS : ALLOWED_METHODS).keys()];
}

const functionName = ({ callee }: ExprNodeOf<'Call'>): string =>
  callee.kind === 'Member' ? callee.property : callee.name;

function argumentFault(call: ExprNodeOf<'Call'>, { fieldsOf }: DeclaredNames): string | undefined {
  const { callee, args } = call;
  const [first] = args;
  const name = functionName(call);
  if (name === 'sum' || name === 'avg') {
    // For rows of unknown origin the field list is empty, so `this.price` passes as a possible
    // field name.
    const collection = callee.kind === 'Member' ? collectionOf(callee.object) : undefined;
    if (first && mayNameField(first, collection === undefined ? [] : fieldsOf(collection))) return undefined;
    return `"${name}" needs the name of a field: ${name}('price'), or map({cost: this.price * this.hours}).${name}('cost')`;
  }
  if (name === 'filter') {
    // A record or a string literal is the same for all rows, so it can't be a condition. Three
    // arguments are the form with field, operator and value; none or two are a fault.
    const isValue = first?.kind === 'ObjectLiteral' || (first?.kind === 'Literal' && typeof first.value === 'string');
    const isCondition = args.length === 1 && !isValue;
    if (isCondition || args.length === 3) return undefined;
    return `"filter" needs a condition: filter(this.done), or filter('done', '==', true)`;
  }
  // `range(1, 5)` has 2 - 1 = 1 ignored value. For `min` and `max` the result is -Infinity, so
  // they have no limit. Missing arguments are no fault here.
  const ignored = args.length - (ownField(ARGUMENT_COUNTS, name) ?? 1);
  if (ignored <= 0) return undefined;
  return `"${name}" ignores ${ignored} of the values in its brackets${ownField(ARGUMENT_HELP, name) ?? ''}`;
}

/** A field of the rows themselves, such as `collection.items.cuont`. */
function rowsFault({ object, property }: ExprNodeOf<'Member'>, { fieldsOf }: DeclaredNames): string | undefined {
  const collection = collectionOf(object);
  // A method may be read without brackets, as in `collection.items.count`, and wins over a field
  // of the same name.
  if (collection === undefined || ALLOWED_METHODS.has(property)) return undefined;
  if (fieldsOf(collection).includes(property))
    return `each row has its own "${property}": map('${property}') lists them`;
  return unknownIn([...ALLOWED_METHODS.keys()], property);
}

/** The collection whose rows, or values made from them, an expression lists. */
function collectionOf(node: ExprNode): string | undefined {
  if (node.kind === 'Member') return isNamed(node.object, 'collection') ? node.property : undefined;
  if (node.kind !== 'Call' || node.callee.kind !== 'Member') return undefined;
  // These methods return lists, so the search goes on at their receiver:
  // `collection.items.filter(this.done).map(this.price)` leads to `items`. After `first` or `last`
  // there is a single row, and the answer is undefined.
  return ['filter', 'map', 'concat'].includes(node.callee.property) ? collectionOf(node.callee.object) : undefined;
}

/** Whether a value may be the name of one of the rows' fields. In `rows.sum(this.price)`, it is the price of one row. */
function mayNameField(node: ExprNode, fields: readonly string[]): boolean {
  switch (node.kind) {
    case 'Literal':
      return typeof node.value === 'string';
    case 'Member':
      return !(isNamed(node.object, 'this') && fields.includes(node.property));
    case 'Binary':
      // These operators can yield a string, so one suitable side is enough: `'price' +
      // state.suffix` passes, while `this.price * 2` doesn't.
      return ['+', '??', '||', '&&'].includes(node.op) && children(node).some(side => mayNameField(side, fields));
    default:
      // Calls, indexes, pipes and conditionals get the benefit of the doubt. A bare identifier
      // doesn't, so `sum(price)` leads to the advice to write `sum('price')`.
      return !['Identifier', 'Unary', 'ObjectLiteral', 'ArrayLiteral'].includes(node.kind);
  }
}

/**
 * Matches a bare identifier, so the `state` in `this.state` doesn't count.
 */
const isNamed = (node: ExprNode, ...names: string[]): boolean =>
  node.kind === 'Identifier' && names.includes(node.name);

function unsetIn(state: ReadonlySet<string>, key: string): string | undefined {
  if (state.has(key)) return undefined;
  return `nothing sets "state.${key}": ${suggest(key, [...state], 'an input with this `bindTo`, or an action, should')}`;
}

function unknownIn(names: readonly string[], name: string): string | undefined {
  if (names.includes(name)) return undefined;
  // Joining an empty list gives an empty string, which `||` replaces with "none".
  return `"${name}" is unknown: ${suggest(name, names, `known here: ${names.join(', ') || 'none'}`)}`;
}
