import { BoundedCache } from '#base/bounded-cache.ts';
import { compile, type Run } from './compile.ts';
import type { EvalContext } from './context.ts';
import { ExpressionError } from './expression-error.ts';
import { type ExprNode, Parser } from './parser.ts';
import { singleExpression } from './segments.ts';
import { tokenize } from './tokenizer.ts';
import { endWork, startWork } from './work.ts';

interface Program {
  readonly tree: ExprNode;
  readonly run: Run;
}

/** Far more than the expressions of any page; texts that an app generates can't fill the memory. */
const CACHED_EXPRESSIONS = 5000;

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

/** The syntax tree of an expression. Raises an `ExpressionError` for a text that is none. */
export function parse(source: string): ExprNode {
  return programOf(source).tree;
}

/**
 * The value of one expression, written bare or as one whole `{{ }}`. An error of the expression is logged and gives no
 * value; any other failure, such as one inside an accessor record, passes to the caller.
 */
export function evaluate(text: string, context: EvalContext): unknown {
  const source = singleExpression(text) ?? text;
  startWork();
  try {
    return programOf(source).run(context, context.this);
  } catch (error) {
    if (!(error instanceof ExpressionError)) throw error;
    console.warn(`[kivo] expr error in '${source}': ${error.message}`);
    return undefined;
  } finally {
    endWork();
  }
}
