// Turns SQLite constraint violations into errors that a user can act on.
import { collectMessage, ExpectedError } from '../errors.ts';

export const D1_CONSTRAINT_CODE = {
  unique: 'unique_violation',
  notNull: 'not_null_violation',
  check: 'check_violation',
  foreignKey: 'foreign_key_violation',
} as const;

/** Returns the `ExpectedError` for a constraint violation anywhere in the `cause` chain, otherwise null. */
export function asExpectedAppDataError(failure: unknown): ExpectedError | null {
  const message = collectMessage(failure);
  const failed = message.toLowerCase();
  if (!failed.includes('constraint failed')) return null;
  if (failed.includes('unique constraint failed')) {
    const field = conflictingField(message);
    const text = field
      ? `A row with this "${field}" already exists (the "${field}" field must be unique).`
      : 'A row with a duplicate value already exists (a unique field clashed).';
    return new ExpectedError(text, D1_CONSTRAINT_CODE.unique, { constraint: 'unique', field });
  }
  if (failed.includes('not null constraint failed')) {
    const field = conflictingField(message);
    const text = field ? `Required field "${field}" is missing.` : 'A required field is missing.';
    return new ExpectedError(text, D1_CONSTRAINT_CODE.notNull, { constraint: 'not_null', field });
  }
  if (failed.includes('check constraint failed')) {
    const text = 'A value failed a validation (CHECK) constraint.';
    return new ExpectedError(text, D1_CONSTRAINT_CODE.check, { constraint: 'check' });
  }
  if (failed.includes('foreign key constraint failed')) {
    const text = 'A referenced row does not exist (foreign key).';
    return new ExpectedError(text, D1_CONSTRAINT_CODE.foreignKey, { constraint: 'foreign_key' });
  }
  return null;
}

/** The field in a collection index's name, otherwise the first column in SQLite's message. */
function conflictingField(message: string): string | null {
  const match = /ix_[0-9a-f]{32}_([\w$]+)/.exec(message) ?? /constraint failed:\s*\w+\.([\w$]+)/i.exec(message);
  const [, field = null] = match ?? [];
  return field?.startsWith('$') ? Buffer.from(field.slice(1), 'hex').toString() : field;
}
