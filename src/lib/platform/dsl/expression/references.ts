import { parse } from './evaluate.ts';
import { ExpressionError } from './expression-error.ts';
import type { ExprNode } from './parser.ts';
import { splitSegments } from './segments.ts';

/** Whether a syntax tree reads the identifier `name`. Members, filters and keys of that name don't count. */
export function exprReferencesIdentifier(node: ExprNode, name: string): boolean {
  return node.kind === 'Identifier' ? node.name === name : children(node).some(n => exprReferencesIdentifier(n, name));
}

function children(node: Exclude<ExprNode, { kind: 'Identifier' }>): readonly ExprNode[] {
  switch (node.kind) {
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
  return splitSegments(text).expressions.some(expression => {
    try {
      return exprReferencesIdentifier(parse(expression), name);
    } catch (error) {
      if (error instanceof ExpressionError) return false;
      throw error;
    }
  });
}

/** Whether a template anywhere inside a value reads `name`. */
export function valueReferencesIdentifier(value: unknown, name: string): boolean {
  if (typeof value === 'string') return templateReferencesIdentifier(value, name);
  if (typeof value !== 'object' || value === null) return false;
  return Object.values(value).some(item => valueReferencesIdentifier(item, name));
}
