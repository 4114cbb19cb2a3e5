// Static validation of an operation body: it must be a single async function and may not reference the network, the
// process or code generation, except by names that it declares itself. The sandbox is safe without this check except for
// `import()`: Node rejects that with a host-realm error, so it has to be refused here, on the AST.

import { type AnyNode, type Expression, type Identifier, parse, tokTypes } from 'acorn';
import { BoundedCache } from '#base/bounded-cache.ts';
import { errorMessage } from '#base/error-message.ts';
import { declaredNames } from './declared-names.ts';
import { buildOpFunctionSource } from './op-module/body-source.ts';

export const RESTRICTED_GLOBALS: ReadonlySet<string> = new Set([
  'fetch',
  'XMLHttpRequest',
  'WebSocket',
  'EventSource',
  'process',
  'require',
  'module',
  'exports',
  'global',
  'globalThis',
  'Buffer',
  'Deno',
  'Bun',
  'window',
  'self',
  'document',
  'navigator',
  'localStorage',
  'sessionStorage',
  'indexedDB',
  'eval',
  'Function',
  'importScripts',
]);

export type BodyCheck = { readonly ok: true } | { readonly ok: false; readonly error: string };

/** A body is checked when its app's operations are loaded, and at each run. That takes up to 100 ms. */
const checks = new BoundedCache<BodyCheck>(200);

export function validateOperationBody(body: string): BodyCheck {
  const known = checks.get(body);
  if (known) return known;
  let check: BodyCheck = { ok: true };
  try {
    assertValid(body);
  } catch (error) {
    check = { ok: false, error: errorMessage(error) };
  }
  checks.set(body, check);
  return check;
}

/** Throws the first reason to refuse the body. */
export function tryCompile(body: string): void {
  const check = validateOperationBody(body.trim());
  if (!check.ok) throw new Error(check.error);
}

function assertValid(body: string): void {
  const expression = parseOperationExpression(body.trim());
  if (expression.type !== 'ArrowFunctionExpression' && expression.type !== 'FunctionExpression') {
    throw new Error('Operation body must evaluate to an async function expression');
  }
  if (!expression.async) throw new Error('Operation body must be async');
  const violation = findRestrictedUse(expression, [], 'expression');
  if (violation) throw new Error(violation);
}

export function parseOperationExpression(body: string): Expression {
  let semicolonAt = -1;
  let lastEnd = 0;
  const program = parse(buildOpFunctionSource(body), {
    ecmaVersion: 'latest',
    sourceType: 'script',
    allowAwaitOutsideFunction: true,
    onInsertedSemicolon(at) {
      semicolonAt = at;
    },
    onToken({ type, end }) {
      // V8 may parse a division where acorn sees a regular expression, and execute its contents.
      if (type === tokTypes.regexp && semicolonAt === lastEnd) {
        throw new Error('Operation body needs a semicolon before a statement that begins with a regular expression');
      }
      lastEnd = end;
    },
  });
  const [statement, ...others] = program.body;
  // A body that closes the wrapping parenthesis could append more statements.
  if (statement?.type !== 'ExpressionStatement' || others.length > 0) {
    throw new Error('Operation body must be an expression');
  }
  return statement.expression;
}

/** The error message for the first restricted use (innermost first), if any. */
export function findRestrictedOperationUse(body: string): string | undefined {
  try {
    return findRestrictedUse(parseOperationExpression(body), [], 'expression');
  } catch (error) {
    return errorMessage(error);
  }
}

/**
 * `field` is the parent's field that holds the node, alone or in a list. `restricted` are the names that the body hasn't
 * declared in a scope around the node.
 */
function findRestrictedUse(
  node: AnyNode,
  ancestors: AnyNode[],
  field: string,
  restricted = RESTRICTED_GLOBALS,
): string | undefined {
  const declared = declaredNames(node, ancestors.at(-1));
  const restrictedInside = declared.size > 0 ? restricted.difference(declared) : restricted;
  ancestors.push(node);
  // `Object.entries` takes several times as long, and others wait while a large body is checked.
  for (const name in node) {
    const value: unknown = node[name as keyof AnyNode];
    if (typeof value !== 'object') continue;
    for (const child of Array.isArray(value) ? value : [value]) {
      const violation = isNode(child) ? findRestrictedUse(child, ancestors, name, restrictedInside) : undefined;
      if (violation) return violation;
    }
  }
  ancestors.pop();
  if (node.type === 'ImportExpression') {
    return 'Operation body cannot use dynamic import(); call platform operations instead';
  }
  if (node.type === 'Identifier' && restricted.has(node.name) && isRead(node, ancestors, field)) {
    return `Operation body cannot reference '${node.name}'. Use ctx.operations['platform.http.request'] for external APIs and platform operations for host capabilities.`;
  }
  return undefined;
}

function isNode(value: unknown): value is AnyNode {
  return typeof value === 'object' && value !== null && 'type' in value && 'start' in value;
}

/** The positions where an identifier is a binding, an assignment target or a label. Anywhere else it is a read. */
const NAMING_FIELDS: Readonly<Partial<Record<AnyNode['type'], readonly string[]>>> = {
  VariableDeclarator: ['id'],
  FunctionDeclaration: ['id', 'params'],
  FunctionExpression: ['id', 'params'],
  ArrowFunctionExpression: ['params'],
  ClassDeclaration: ['id'],
  ClassExpression: ['id'],
  CatchClause: ['param'],
  AssignmentExpression: ['left'],
  ForInStatement: ['left'],
  ForOfStatement: ['left'],
  ArrayPattern: ['elements'],
  AssignmentPattern: ['left'],
  RestElement: ['argument'],
  LabeledStatement: ['label'],
  BreakStatement: ['label'],
  ContinueStatement: ['label'],
  MetaProperty: ['meta', 'property'],
};

function isRead(identifier: Identifier, ancestors: readonly AnyNode[], field: string): boolean {
  if (isSafePropertyIdentifier(identifier, ancestors)) return false;
  const parent = ancestors.at(-1);
  if (!parent) return true;
  if (parent.type === 'Property' && ancestors.at(-2)?.type === 'ObjectPattern') return parent.value !== identifier;
  return !NAMING_FIELDS[parent.type]?.includes(field);
}

/** Whether the identifier is the name of a member, as in `ctx.process`, or the key of an object or class. */
export function isSafePropertyIdentifier(identifier: Identifier, ancestors: readonly AnyNode[]): boolean {
  const parent = ancestors.at(-1);
  switch (parent?.type) {
    case 'MemberExpression':
      return parent.property === identifier && !parent.computed;
    case 'Property':
    case 'MethodDefinition':
    case 'PropertyDefinition':
      return parent.key === identifier && !parent.computed;
    default:
      return false;
  }
}
