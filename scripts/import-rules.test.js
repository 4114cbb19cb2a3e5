import { expect, test } from 'vitest';
import { checkFileImport, checkLocation, checkPackageImport } from './import-rules.js';

test.each([
  ['rarezaz/main/ipc/a.ts', 'rarezaz/main/apps/b.ts', true],
  ['rarezaz/main/apps/a.ts', 'rarezaz/main/ipc/b.ts', false],
  ['rarezaz/main/apps/a.ts', 'rarezaz/main/context.ts', false],
  ['rarezaz/main/apps/a.ts', 'rarezaz/main/errors.ts', true],
  ['rarezaz/main/apps/a.ts', 'rarezaz/shell/browser/b.ts', false],
  ['rarezaz/main/startup/program.ts', 'rarezaz/shell/browser/b.ts', true],
  ['rarezaz/main/index.ts', 'demo-service/b.ts', false],
  ['rarezaz/main/index.ts', 'test/fakes/b.ts', false],
  ['app-renderer/a.tsx', 'src/lib/infra/b.ts', false],
  ['app-renderer/a.tsx', 'src/lib/base/b.ts', true],
  ['src/lib/base/a.ts', 'app-renderer/b.ts', false],
  ['src/lib/base/a.test.ts', 'app-renderer/b.ts', true],
])('%s importing %s is allowed: %s', (file, target, isAllowed) => {
  expect(checkFileImport(file, target) === undefined).toBe(isAllowed);
});

test('the host loads the code of the service only on use', () => {
  const [host, service] = ['rarezaz/main/apps/a.ts', 'src/lib/modules/credits/b.ts'];
  expect(checkFileImport(service, host)).toBeUndefined();
  expect(checkFileImport(host, service)).toBeDefined();
  expect(checkFileImport(host, service, true)).toBeUndefined();
});

test.each([
  ['src/lib/platform/dsl/a.ts', 'zod/v4/core', true],
  ['src/lib/platform/dsl/a.ts', 'pdfjs-dist', false],
  ['src/lib/platform/runtime/state/a.ts', 'react', false],
  ['app-renderer/a.tsx', 'node:fs', false],
  ['src/lib/infra/a.ts', 'node:fs/promises', true],
  ['rarezaz/shell/os/a.ts', '@napi-rs/keyring', true],
])('%s importing the package %s is allowed: %s', (file, specifier, isAllowed) => {
  expect(checkPackageImport(file, specifier) === undefined).toBe(isAllowed);
});

test('a source file in an unlisted folder is refused', () => {
  expect(checkLocation('rarezaz/main/misc/a.ts')).toBeDefined();
});
