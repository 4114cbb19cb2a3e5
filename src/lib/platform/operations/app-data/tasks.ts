import { applyDeclaredCollections, replaceCopiedRows } from '#modules/apps/collections/installed-rows.ts';
import { dropTablesAtOnce } from '#modules/apps/delete-app.ts';
import { writeSessionState } from '#modules/apps/sessions/session-state.ts';
import { type OperationContext, OperationParamsError, runOperation, wholeParams } from '../operation.ts';
import { PLATFORM_BY_NAME } from '../registry.ts';

/** The work on apps' data that can run in another process. Arguments are plain data or bytes, results plain data. */
export const TASKS = {
  applyDeclaredCollections,
  replaceCopiedRows,
  dropTables: dropTablesAtOnce,
  writeSessionState,
  async runOperation(
    name: string,
    params: unknown,
    context: OperationContext,
    longParams?: Uint8Array | null,
  ): Promise<unknown> {
    const operation = PLATFORM_BY_NAME.get(name);
    if (!operation) throw new OperationParamsError(`unknown platform operation '${name}'`);
    return runOperation(operation, wholeParams(params, longParams), context);
  },
};

export type TaskName = keyof typeof TASKS;
