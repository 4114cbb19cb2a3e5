import type { z } from 'zod';
import { describeIssue } from '../primitives/issue-text.ts';

/** One failed check of a document. */
export interface SchemaIssue {
  /** The record keys and list indices from the document's root to the value; empty for the root. */
  readonly path: readonly (string | number)[];
  readonly message: string;
}

/** Field names may have megabytes, and one issue may hold 100,000 others. */
const MAX_LINE_CHARS = 1000;

/** A document failed validation. Screens show the message in place of the app. */
export class SpecValidationError extends Error {
  override readonly name = 'SpecValidationError';
  /** In document order. */
  readonly issues: readonly SchemaIssue[];

  constructor(issues: readonly z.core.$ZodIssue[], document: unknown) {
    const found = issues.map(issue => ({
      path: issue.path as (string | number)[],
      // On demand: there may be 100,000 issues.
      get message() {
        return describeIssue(issue, document);
      },
    }));
    const lines = found.slice(0, 3).map(({ path, message }) => {
      const line = `${path.join('.') || 'document'}: ${message}`;
      return line.length > MAX_LINE_CHARS ? `${line.slice(0, MAX_LINE_CHARS)}…` : line;
    });
    if (found.length > lines.length) lines.push(`and ${found.length - lines.length} more`);
    super(`The app's document is not valid: ${lines.join('; ')}`);
    this.issues = found;
  }
}
