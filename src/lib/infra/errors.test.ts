/*
 * Pins down which errors may show their message to a user. The first tests cover the markers, the
 * response body built from them and the reference id that replaces an internal message. The later
 * ones feed database constraint messages, wrapped in causes, through `asExpectedAppDataError` and
 * check the resulting text, code and field.
 */
import { createContext, runInContext } from 'node:vm';
import { expect, test, vi } from 'vitest';
import { asExpectedAppDataError } from './db/constraint-errors.ts';
import {
  appOrExpectedErrorBody,
  classifyError,
  ExpectedError,
  isExpectedError,
  markAppError,
  markExpected,
  sanitizeError,
} from './errors.ts';

test('an error carries whether its message may be exposed', () => {
  // Carries both markers; the expected one is checked first and wins.
  const both = markAppError(new ExpectedError('Name the list.', 'invalid_params'));
  expect(classifyError(both)).toBe('expected');
  expect(appOrExpectedErrorBody(both)).toEqual({
    ok: false,
    error: 'Name the list.',
    code: 'invalid_params',
    expected: true,
  });
  // Only a non-empty string is passed on as `code`, so these bodies have none.
  for (const code of [7, '', undefined])
    expect(appOrExpectedErrorBody(markAppError(Object.assign(new Error('broke'), { code })))).toEqual({
      ok: false,
      error: 'broke',
    });
  // The last value has the marker but is no real error, which `Error.isError` rejects.
  for (const value of [new Error('disk'), 'disk', null, { [Symbol.for('kivo.expectedError')]: true }]) {
    expect(classifyError(value)).toBe('platform');
    expect(appOrExpectedErrorBody(value)).toBeNull();
  }
});

test('error markers work across module copies and VM contexts', async () => {
  // The query string makes the loader evaluate the module again, giving a second `ExpectedError`
  // class. `instanceof` would fail across the two, whereas symbols from `Symbol.for` are shared.
  const copyAddress = './errors.ts?copy';
  const copy = (await import(copyAddress)) as typeof import('./errors.ts');
  expect(copy.ExpectedError).not.toBe(ExpectedError);
  expect(isExpectedError(new copy.ExpectedError('x', 'y'))).toBe(true);
  const foreign = runInContext('new Error("from a sandbox")', createContext({})) as Error;
  expect(copy.isExpectedError(markExpected(foreign))).toBe(true);
});

test('an internal error exposes only a reference id, which is logged with the error', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const failure = new Error('/secret/path is full');
  const { message, errorId } = sanitizeError('local-op-facade', failure);
  expect(message).toBe(`An internal error occurred. (ref: ${errorId})`);
  expect(errorId).toMatch(/^[0-9a-f]{8}$/);
  expect(log.mock.calls).toEqual([[`[local-op-facade] error ${errorId}:`, failure]]);
  log.mockRestore();
});

const index = `ix_${'0a'.repeat(16)}_email`;

test.each([
  [
    `UNIQUE constraint failed: index '${index}'`,
    'unique_violation',
    'email',
    'A row with this "email" already exists (the "email" field must be unique).',
  ],
  [
    'UNIQUE constraint failed: apps.owner_id, apps.slug',
    'unique_violation',
    'owner_id',
    'A row with this "owner_id" already exists (the "owner_id" field must be unique).',
  ],
  [
    "UNIQUE constraint failed: index 'other'",
    'unique_violation',
    null,
    'A row with a duplicate value already exists (a unique field clashed).',
  ],
  ['NOT NULL constraint failed: c_1.data', 'not_null_violation', 'data', 'Required field "data" is missing.'],
  ['NOT NULL constraint failed', 'not_null_violation', null, 'A required field is missing.'],
  ['CHECK constraint failed: size', 'check_violation', undefined, 'A value failed a validation (CHECK) constraint.'],
  [
    'FOREIGN KEY constraint failed',
    'foreign_key_violation',
    undefined,
    'A referenced row does not exist (foreign key).',
  ],
])('%s becomes a user-facing error', (message, code, field, text) => {
  const expected = asExpectedAppDataError(new Error('query failed', { cause: new Error(message) }));
  expect(expected).toMatchObject({ message: text, code });
  // Compared separately to tell null, where a unique or NOT NULL failure names no usable column,
  // from undefined, where the kind of violation reports no field.
  expect(expected?.details?.field).toBe(field);
  expect(isExpectedError(expected)).toBe(true);
});

test('a constraint violation is found up to five causes deep, and other errors are not mistaken for one', () => {
  const wrapped = (times: number) => {
    let error = new Error('FOREIGN KEY constraint failed');
    for (let level = 0; level < times; level++) error = new Error('wrapped', { cause: error });
    return error;
  };
  // With five wrappers the constraint message sits at the fifth cause, the last one searched; a
  // sixth wrapper puts it out of reach.
  expect(asExpectedAppDataError(wrapped(5))?.code).toBe('foreign_key_violation');
  expect(asExpectedAppDataError(wrapped(6))).toBeNull();
  // An error that is its own cause would keep an unbounded search going forever.
  const loop = new Error('loop');
  loop.cause = loop;
  for (const other of [loop, 'no such table: x', '', undefined, { message: 3 }])
    expect(asExpectedAppDataError(other)).toBeNull();
});
