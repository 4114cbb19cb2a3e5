// The first window waits until the host's modules are loaded, so nothing about them is worked out twice.
import { enableCompileCache, type ResolveFnOutput, registerHooks } from 'node:module';
import { join } from 'node:path';

// Among the installed packages, which only the person who runs the host can write.
enableCompileCache(join(import.meta.dirname, '..', '..', 'node_modules', '.cache', 'compiled'));

const packages = new Map<string, ResolveFnOutput>();
registerHooks({
  /** Some packages describe themselves in files so long that reading them for each import takes longer than the import. */
  resolve(specifier, context, next) {
    const isPackage = /^[a-z@]/.test(specifier) && !specifier.includes(':');
    if (!isPackage || context.parentURL?.includes('/node_modules/')) return next(specifier, context);
    return packages.getOrInsertComputed(specifier, () => ({ ...next(specifier, context), shortCircuit: true }));
  },
});
