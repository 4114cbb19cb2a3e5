import type { z } from 'zod';

/** One failed check of a document. */
export interface SchemaIssue {
  /** The record keys and list indices from the document's root to the value; empty for the root. */
  readonly path: readonly (string | number)[];
  readonly message: string;
}

/** When no option of a union matches, report what each of them missed. */
function messageOf(issue: z.core.$ZodIssue): string {
  const inner = issue.code === 'invalid_union' ? issue.errors.flat() : issue.code === 'invalid_key' ? issue.issues : [];
  return inner.length > 0 ? [...new Set(inner.map(messageOf))].join(', or ') : issue.message;
}

/** A document failed validation. Screens show the message in place of the app. */
export class SpecValidationError extends Error {
  override readonly name = 'SpecValidationError';
  /** In document order. */
  readonly issues: readonly SchemaIssue[];

  constructor(issues: readonly z.core.$ZodIssue[]) {
    const found = issues.map(issue => ({ path: issue.path as (string | number)[], message: messageOf(issue) }));
    const lines = found.slice(0, 3).map(({ path, message }) => `${path.join('.') || 'document'}: ${message}`);
    if (found.length > lines.length) lines.push(`and ${found.length - lines.length} more`);
    super(`The app's document is not valid: ${lines.join('; ')}`);
    this.issues = found;
  }
}
