import { expect, test } from 'vitest';
import { z } from 'zod';
import { type OperationDefinition, runOperation } from './operation.ts';

const context = { tenantId: 'owner', appId: 'app' };
const echo = (paramsSchema: z.ZodType, more: Partial<OperationDefinition> = {}): OperationDefinition => ({
  name: 'test.echo',
  description: '',
  paramsSchema,
  handler: async params => params,
  ...more,
});

test('a handler gets validated parameters: defaults filled in, undeclared keys gone', async () => {
  const operation = echo(z.object({ by: z.number().default(1) }));
  expect(await runOperation(operation, { stray: true }, context)).toEqual({ by: 1 });
});

test('a parameter error lists the first six issues, in order', async () => {
  const fields = Object.fromEntries([...'abcdefgh'].map(name => [name, z.number({ error: 'bad' })]));
  await expect(runOperation(echo(z.object(fields)), {}, context)).rejects.toMatchObject({
    code: 'invalid_params',
    message: 'Invalid params for test.echo: a: bad; b: bad; c: bad; d: bad; e: bad; f: bad',
  });
  await expect(runOperation(echo(z.object({}, { error: 'bad' })), 7, context)).rejects.toThrow('(root): bad');
});

test('a result is stripped to its schema, and an invalid one is an internal error', async () => {
  const outputSchema = z.object({ groups: z.array(z.object({ value: z.number({ error: 'bad' }) })) }, { error: 'bad' });
  const operation = echo(z.any(), { outputSchema });
  const groups = [{ value: 1 }];
  expect(await runOperation(operation, { groups, more: 1 }, context)).toEqual({ groups });
  const broken = { groups: [{ value: 'x' }] };
  await expect(runOperation(operation, broken, context)).rejects.toThrow(
    "op 'test.echo' output failed schema (groups.0.value: bad)",
  );
  await expect(runOperation(operation, 'x', context)).rejects.toThrow('(<root>: bad)');
});

test('a constraint violation becomes an expected error in any operation', async () => {
  const handler = async (): Promise<never> => {
    throw new Error('insert failed', { cause: new Error('UNIQUE constraint failed: people.email') });
  };
  await expect(runOperation(echo(z.any(), { handler }), {}, context)).rejects.toMatchObject({
    code: 'unique_violation',
    details: { field: 'email' },
  });
});
