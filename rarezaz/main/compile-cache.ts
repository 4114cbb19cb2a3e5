import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

/**
 * Module loading delays the first window, so entry points cache V8's compiled code before they import the rest. The
 * cache is keyed by source text and lives in node_modules, which only the user can write.
 */
export function cacheCompiledCode(): void {
  enableCompileCache(join(import.meta.dirname, '..', '..', 'node_modules', '.cache', 'compiled'));
}
