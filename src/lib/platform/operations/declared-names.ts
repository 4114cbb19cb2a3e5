// Which names the parts of an operation body declare, by JavaScript's scope rules.
import type { AnyNode, Function as FunctionNode } from 'acorn';

type Part = AnyNode | null | undefined;

const NONE: ReadonlySet<string> = new Set();

/** The names that a node declares for everything inside it. */
export function declaredNames(node: AnyNode, parent: AnyNode | undefined): ReadonlySet<string> {
  const declarations = declarationsOf(node);
  if (declarations.length === 0) return NONE;
  const names = new Set<string>();
  for (const declaration of declarations) addNames(declaration, names);
  const isFunctionBody =
    node.type === 'StaticBlock' || (node.type === 'BlockStatement' && parent && isFunction(parent));
  if (isFunctionBody) for (const statement of node.body) addHoisted(statement, names);
  return names;
}

function declarationsOf(node: AnyNode): readonly Part[] {
  if (isFunction(node)) return [node.id as Part, ...node.params];
  switch (node.type) {
    case 'ClassDeclaration':
    case 'ClassExpression':
      return [node.id];
    case 'CatchClause':
      return [node.param];
    case 'ForStatement':
      return node.init?.type === 'VariableDeclaration' ? [node.init] : [];
    case 'ForInStatement':
    case 'ForOfStatement':
      return node.left.type === 'VariableDeclaration' ? [node.left] : [];
    case 'BlockStatement':
    case 'StaticBlock':
      return node.body;
    case 'SwitchStatement':
      return node.cases.flatMap(({ consequent }) => consequent);
    default:
      return [];
  }
}

/** Adds the names of a declaration or a pattern. Other statements declare none. */
function addNames(part: Part, names: Set<string>): void {
  switch (part?.type) {
    case 'VariableDeclaration':
      for (const { id } of part.declarations) addNames(id, names);
      break;
    case 'FunctionDeclaration':
    case 'ClassDeclaration':
      addNames(part.id, names);
      break;
    case 'Identifier':
      names.add(part.name);
      break;
    case 'ObjectPattern':
      for (const property of part.properties) addNames(property, names);
      break;
    case 'Property':
      addNames(part.value, names);
      break;
    case 'ArrayPattern':
      for (const element of part.elements) addNames(element, names);
      break;
    case 'AssignmentPattern':
      addNames(part.left, names);
      break;
    case 'RestElement':
      addNames(part.argument, names);
  }
}

/** The fields in which a statement can hold others. */
const NESTED = ['init', 'left', 'body', 'consequent', 'alternate', 'cases', 'block', 'handler', 'finalizer'] as const;

/** Adds the names of each `var`. They are hoisted out of blocks, but not out of functions. */
function addHoisted(node: AnyNode, names: Set<string>): void {
  if (isFunction(node) || node.type === 'StaticBlock') return;
  if (node.type === 'VariableDeclaration' && node.kind === 'var') addNames(node, names);
  for (const field of NESTED) {
    const nested = (node as { readonly [Field in typeof field]?: AnyNode | readonly AnyNode[] | null })[field];
    for (const statement of [nested ?? []].flat()) addHoisted(statement, names);
  }
}

const isFunction = (node: AnyNode): node is AnyNode & FunctionNode => 'params' in node;
