import { parse } from './evaluate.ts';
import { ExpressionError } from './expression-error.ts';
import type { ExprNode } from './parser.ts';
import { singleExpression, splitSegments } from './segments.ts';

/** Whether a syntax tree reads the identifier `name`. Members, filters and keys of that name don't count. */
export function exprReferencesIdentifier(node: ExprNode, name: string): boolean {
  return node.kind === 'Identifier' ? node.name === name : children(node).some(n => exprReferencesIdentifier(n, name));
}

export function children(node: ExprNode): readonly ExprNode[] {
  switch (node.kind) {
    case 'Identifier':
    case 'Literal':
      return [];
    case 'Member':
      return [node.object];
    case 'Index':
      return [node.object, node.index];
    case 'Call':
      return [node.callee, ...node.args];
    case 'Unary':
      return [node.arg];
    case 'Binary':
      return [node.left, node.right];
    case 'Ternary':
      return [node.cond, node.then, node.else];
    case 'Pipe':
      return [node.left];
    case 'ObjectLiteral':
      return node.entries.map(entry => entry.value);
    case 'ArrayLiteral':
      return node.elements;
  }
}

/** Whether some `{{ }}` segment of a string reads `name`. Segments that don't parse read nothing. */
export function templateReferencesIdentifier(text: string, name: string): boolean {
  return splitSegments(text)
    .expressions.flatMap(parseIfValid)
    .some(tree => exprReferencesIdentifier(tree, name));
}

function parseIfValid(source: string): ExprNode[] {
  try {
    return [parse(source)];
  } catch (error) {
    if (error instanceof ExpressionError) return [];
    throw error;
  }
}

/** Whether a template anywhere inside a value reads `name`. */
export function valueReferencesIdentifier(value: unknown, name: string): boolean {
  if (typeof value === 'string') return templateReferencesIdentifier(value, name);
  if (typeof value !== 'object' || value === null) return false;
  return Object.values(value).some(item => valueReferencesIdentifier(item, name));
}

const SESSION_NAMES = ['state', 'collection', 'query', 'queryState', 'now', 'runtime'] as const;
const MENTIONS_SESSION = new RegExp(`\\b(${SESSION_NAMES.join('|')})\\b`);

/** A read of session data: `state.x` has the member "x"; `state[x]` and a bare `state` have none and may read any. */
export interface ContextRead {
  readonly name: (typeof SESSION_NAMES)[number];
  readonly member?: string;
}

/**
 * The session data that a text may read, whether it is interpolated as a template or evaluated as a bare expression.
 */
export function contextReadsOf(text: string): ContextRead[] {
  if (!MENTIONS_SESSION.test(text)) return [];
  const sources = new Set([singleExpression(text) ?? text, ...splitSegments(text).expressions]);
  return [...sources].flatMap(parseIfValid).flatMap(readsOfTree);
}

function readsOfTree(node: ExprNode): ContextRead[] {
  if (node.kind === 'Identifier') return SESSION_NAMES.filter(name => name === node.name).map(name => ({ name }));
  if (node.kind === 'Member' && node.object.kind === 'Identifier') {
    return readsOfTree(node.object).map(({ name }) => ({ name, member: node.property }));
  }
  // A method reads its whole receiver, not a member of the method's name.
  if (node.kind === 'Call' && node.callee.kind === 'Member') {
    return [node.callee.object, ...node.args].flatMap(readsOfTree);
  }
  return children(node).flatMap(readsOfTree);
}
