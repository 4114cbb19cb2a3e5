// The entry point of a worker thread that parses one file, posts the outcome and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { ExpectedError } from '#infra/errors.ts';
import { readDocumentText } from './document-text.ts';
import { readSpreadsheet } from './spreadsheet.ts';

const PARSERS = { readDocumentText, readSpreadsheet };
export type Parsers = typeof PARSERS;

/** An `ExpectedError` is sent as data, since it would lose its class on the way. Other errors are thrown. */
export type ParserOutcome<Result> = { readonly result: Result } | { readonly message: string; readonly code: string };

async function parse(parser: keyof Parsers, args: unknown[]): Promise<ParserOutcome<unknown>> {
  try {
    return { result: await Reflect.apply(PARSERS[parser], undefined, args) };
  } catch (error) {
    if (error instanceof ExpectedError) return { message: error.message, code: error.code };
    throw error;
  }
}

// No top-level `await`: in the bundle, a lazily loaded chunk that imports from this one would wait for it for ever.
void parse(workerData.parser, workerData.args).then(outcome => parentPort?.postMessage(outcome));
