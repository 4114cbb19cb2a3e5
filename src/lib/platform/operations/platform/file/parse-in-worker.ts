// A large workbook or PDF takes seconds to parse. On the main thread, that would hold up the calls of every window.
import { Worker } from 'node:worker_threads';
import { ExpectedError } from '#infra/errors.ts';
import type { ParserOutcome, Parsers } from './parser-worker.ts';

type ResultOf<Name extends keyof Parsers> = Awaited<ReturnType<Parsers[Name]>>;

/** Each file gets a thread of its own, which takes the parser's memory with it when it ends. */
export async function parseInWorker<Name extends keyof Parsers>(
  parser: Name,
  ...args: Parameters<Parsers[Name]>
): Promise<ResultOf<Name>> {
  const program = new URL('./parser-worker.ts', import.meta.url);
  const worker = new Worker(program, { workerData: { parser, args } });
  const outcome = await new Promise<ParserOutcome<ResultOf<Name>>>((resolve, reject) => {
    worker.on('message', resolve).on('error', reject);
    worker.on('exit', () => reject(new Error('The file parser ended without a result')));
  }).finally(() => worker.terminate());
  if ('result' in outcome) return outcome.result;
  throw new ExpectedError(outcome.message, outcome.code);
}
