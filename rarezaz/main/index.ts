import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// The first window waits until the host's modules are loaded. What is kept of them lies among the installed packages, which
// only the person who runs the host can write, and counts for exactly the text that it was made from.
enableCompileCache(join(import.meta.dirname, '..', '..', 'node_modules', '.cache', 'compiled'));

await import('./startup/program.ts');
