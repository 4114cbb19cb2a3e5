// Runs one statement, in a process that can be killed meanwhile. Its arguments are the database's file and the statement.
import { DatabaseSync } from 'node:sqlite';
import { BUSY_TIMEOUT_MS } from './write-turns.ts';

const [file = '', statement = ''] = process.argv.slice(2);
try {
  const sqlite = new DatabaseSync(file, { timeout: BUSY_TIMEOUT_MS });
  sqlite.exec(`PRAGMA synchronous = FULL; ${statement}`);
} catch (error) {
  process.stderr.write((error as Error).message);
  process.exitCode = 1;
}
