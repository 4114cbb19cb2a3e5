import { BoundedCache } from '#base/bounded-cache.ts';
import { compile, type Run } from './compile.ts';
import type { EvalContext } from './context.ts';
import { ExpressionError } from './expression-error.ts';
import { type ExprNode, Parser } from './parser.ts';
import { singleExpression } from './segments.ts';
import { tokenize } from './tokenizer.ts';
import { endWork, startWork, takeSteps } from './work.ts';

interface Program {
  readonly tree: ExprNode;
  readonly run: Run;
}

/** Far more than any page has; bounded, because an app can generate expression strings. */
const CACHED_EXPRESSIONS = 5000;

/** For parsing, and for a run without its projections. */
const STEPS_PER_CHARACTER = 50;

const programs = new BoundedCache<Program>(CACHED_EXPRESSIONS);

function programOf(source: string): Program {
  let program = programs.get(source);
  if (program === undefined) {
    const tree = new Parser(tokenize(source)).parse();
    program = { tree, run: compile(tree) };
    programs.set(source, program);
  }
  return program;
}

/** Parses an expression. Throws an `ExpressionError` for a syntax error. */
export function parse(source: string): ExprNode {
  return programOf(source).tree;
}

/**
 * Evaluates one expression, written bare or as one whole `{{ }}`. An `ExpressionError` is logged and yields undefined;
 * any other error, such as one inside an accessor record, propagates.
 */
export function evaluate(text: string, context: EvalContext, maxSteps?: number): unknown {
  const source = singleExpression(text) ?? text;
  startWork(maxSteps);
  try {
    takeSteps(source.length * STEPS_PER_CHARACTER);
    return programOf(source).run(context, context.this);
  } catch (error) {
    if (!(error instanceof ExpressionError)) throw error;
    console.warn(`[kivo] expr error in '${source}': ${error.message}`);
    return undefined;
  } finally {
    endWork();
  }
}
