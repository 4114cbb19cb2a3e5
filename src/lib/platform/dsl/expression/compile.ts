import { ownField, setOwnField } from '#base/records.ts';
import type { EvalContext } from './context.ts';
import { ExpressionError } from './expression-error.ts';
import { ALLOWED_METHODS, BUILTINS, callMethod, FILTERS, MATH_BUILTINS, MATH_CONSTANTS } from './library.ts';
import type { BinaryOperator, ExprKind, ExprNode, ExprNodeOf } from './parser.ts';
import { add, COMPARISONS, readKey, toNumber, toText } from './values.ts';
import { built, counted, takeSteps } from './work.ts';

/**
 * A compiled syntax tree. `self` is what the name `this` reads; it is passed beside the context so that a projection
 * over many rows copies no context.
 */
export type Run = (context: EvalContext, self: unknown) => unknown;

type Compile = (node: ExprNode) => Run;

/** Long operator chains nest to the left; deeper trees would overflow the stack. */
const MAX_DEPTH = 1000;

/** One `Intl` formatting call takes this much longer than a simple step. */
const STEPS_PER_FILTER = 10;

/** By how much it grows while an expression is compiled is the number of steps that one run of it takes. */
let compiledNodes = 0;

/** Compiles a syntax tree to closures, so that evaluation walks no tree. Errors in the tree throw at run time. */
export function compile(node: ExprNode, depth = 0): Run {
  if (depth === MAX_DEPTH) throw new ExpressionError('Expression is nested too deeply');
  compiledNodes++;
  const compiler = COMPILERS[node.kind] as (node: ExprNode, inner: Compile) => Run;
  return compiler(node, child => compile(child, depth + 1));
}

const COMPILERS: { readonly [K in ExprKind]: (node: ExprNodeOf<K>, inner: Compile) => Run } = {
  Literal:
    ({ value }) =>
    () =>
      value,
  Identifier: ({ name }) => (name === 'this' ? (_, self) => self : context => ownField(context, name)),
  Member: compileMember,
  Index: ({ object, index }, inner) => {
    const target = inner(object);
    const key = inner(index);
    return (context, self) => {
      const value = target(context, self);
      return readKey(value, toText(key(context, self)));
    };
  },
  Call: ({ callee, args }, inner) =>
    callee.kind === 'Identifier' ? compileFunction(callee.name, args, inner) : compileMethod(callee, args, inner),
  Unary: ({ op, arg }, inner) => {
    const value = inner(arg);
    return op === '!' ? (context, self) => !value(context, self) : (context, self) => -toNumber(value(context, self));
  },
  Binary: ({ op, left, right }, inner) => OPERATORS[op](inner(left), inner(right)),
  Ternary: ({ cond, then, else: other }, inner) => {
    const test = inner(cond);
    const whenTrue = inner(then);
    const whenFalse = inner(other);
    return (context, self) => (test(context, self) ? whenTrue(context, self) : whenFalse(context, self));
  },
  Pipe: ({ left, filter }, inner) => {
    const value = inner(left);
    const apply = FILTERS.get(filter);
    return (context, self) => {
      const input = counted(value(context, self));
      if (apply === undefined) throw new ExpressionError(`Unknown filter '${filter}'`);
      takeSteps(STEPS_PER_FILTER);
      return built(apply(input));
    };
  },
  ObjectLiteral: ({ entries }, inner) => {
    const fields = entries.map(({ key, value }) => ({ key, value: inner(value) }));
    return (context, self) => {
      const record = {};
      for (const { key, value } of fields) setOwnField(record, key, value(context, self));
      return built(record, fields.length);
    };
  },
  ArrayLiteral: ({ elements }, inner) => compileList(elements, inner),
};

function binary(apply: (left: unknown, right: unknown) => unknown) {
  return (left: Run, right: Run): Run =>
    (context, self) =>
      apply(left(context, self), right(context, self));
}

const OPERATORS: Readonly<Record<BinaryOperator, (left: Run, right: Run) => Run>> = {
  '??': (left, right) => (context, self) => left(context, self) ?? right(context, self),
  '||': (left, right) => (context, self) => left(context, self) || right(context, self),
  '&&': (left, right) => (context, self) => left(context, self) && right(context, self),
  '==': binary(COMPARISONS['==']),
  '!=': binary(COMPARISONS['!=']),
  '<': binary(COMPARISONS['<']),
  '<=': binary(COMPARISONS['<=']),
  '>': binary(COMPARISONS['>']),
  '>=': binary(COMPARISONS['>=']),
  '+': binary(add),
  '-': binary((left, right) => toNumber(left) - toNumber(right)),
  '*': binary((left, right) => toNumber(left) * toNumber(right)),
  '/': binary((left, right) => toNumber(left) / toNumber(right)),
  '%': binary((left, right) => toNumber(left) % toNumber(right)),
};

function compileList(nodes: readonly ExprNode[], inner: Compile): (context: EvalContext, self: unknown) => unknown[] {
  return listOf(nodes.map(inner));
}

function listOf(items: readonly Run[]): (context: EvalContext, self: unknown) => unknown[] {
  return (context, self) => built(items.map(item => item(context, self)));
}

function compileMember({ object, property }: ExprNodeOf<'Member'>, inner: Compile): Run {
  const target = inner(object);
  const read: Run = (context, self) => readMember(target(context, self), property);
  if (!isMath(object)) return read;
  const constant = MATH_CONSTANTS.get(property);
  return (context, self) => (Object.hasOwn(context, 'Math') ? read(context, self) : constant);
}

function readMember(value: unknown, property: string): unknown {
  if (Array.isArray(value)) {
    if (property === 'count') return value.length;
    if (property === 'first') return value[0];
    if (property === 'last') return value.at(-1);
  } else if (typeof value === 'string' && property === 'count') return value.length;
  return readKey(value, property);
}

/** The name `Math` stands for the mathematical functions unless the context has a field of that name. */
function isMath(node: ExprNode): boolean {
  return node.kind === 'Identifier' && node.name === 'Math';
}

function compileFunction(name: string, argNodes: readonly ExprNode[], inner: Compile): Run {
  const builtin = BUILTINS.get(name);
  if (builtin === undefined) {
    return () => {
      throw new ExpressionError(`Unknown function '${name}'. Did you mean a method call (obj.${name}(...))?`);
    };
  }
  const args = compileList(argNodes, inner);
  return (context, self) => {
    if (builtin.sideEffect && context.__phase !== 'dispatch') {
      throw new ExpressionError(
        `'${name}()' has side effects and may only be called from action values (state.set / assign / operation.call params / agent.invoke prompt), not from render-time expressions (showIf, source, component prop templates).`,
      );
    }
    return built(builtin.invoke(args(context, self)));
  };
}

function compileMethod(callee: ExprNodeOf<'Member'>, argNodes: readonly ExprNode[], inner: Compile): Run {
  const { object, property: name } = callee;
  const receiver = inner(object);
  const nodesBefore = compiledNodes;
  const items = argNodes.map(inner);
  const args = listOf(items);
  const project = isProjection(argNodes) ? projectionOf(name, items[0] as Run, compiledNodes - nodesBefore) : undefined;
  const call: Run = (context, self) => {
    const value = receiver(context, self);
    if (!ALLOWED_METHODS.has(name)) throw new ExpressionError(`Method '${name}' is not allowed`);
    if (project !== undefined && Array.isArray(value)) return project(value, context);
    return callMethod(value, name, args(context, self));
  };
  if (!isMath(object)) return call;

  const apply = MATH_BUILTINS.get(name);
  return (context, self) => {
    if (Object.hasOwn(context, 'Math')) return call(context, self);
    if (apply === undefined) {
      const allowed = [...MATH_BUILTINS.keys()].join(', ');
      throw new ExpressionError(`Unknown Math function 'Math.${name}'. Allowed: ${allowed}.`);
    }
    return apply(...args(context, self).map(toNumber));
  };
}

/** `rows.map(this.name)` and `rows.filter(this.done)`: the argument is evaluated for each element, as `this`. */
function isProjection([arg, ...others]: readonly ExprNode[]): boolean {
  return arg !== undefined && others.length === 0 && !(arg.kind === 'Literal' && typeof arg.value === 'string');
}

function projectionOf(
  method: string,
  each: Run,
  steps: number,
): ((list: readonly unknown[], context: EvalContext) => unknown[]) | undefined {
  const asThis = (item: unknown) => {
    takeSteps(steps);
    return typeof item === 'object' && item !== null ? item : { value: item };
  };
  if (method === 'map') return (list, context) => built(list.map(item => each(context, asThis(item))));
  if (method === 'filter') return (list, context) => built(list.filter(item => each(context, asThis(item))));
  return undefined;
}
