/** The one error of the expression language: from the tokenizer, the parser and the evaluator. */
export class ExpressionError extends Error {
  override readonly name = 'ExpressionError';
  /** Offset in the source of a syntax error; absent for errors of evaluation. */
  readonly pos: number | undefined;

  constructor(message: string, pos?: number) {
    super(message);
    this.pos = pos;
  }
}
