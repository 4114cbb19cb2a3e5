import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// Module loading delays the first window, so cache V8's compiled code. The cache is keyed by source text and lives in
// node_modules, which only the user can write.
enableCompileCache(join(import.meta.dirname, '..', '..', 'node_modules', '.cache', 'compiled'));

await import('./startup/program.ts');
