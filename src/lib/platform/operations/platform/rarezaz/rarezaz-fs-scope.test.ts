import { expect, test } from 'vitest';
import { checkFsScope, normalizeFsPath, pickedCovers, type Separator } from './rarezaz-fs-scope.ts';

test.each<[Separator, string, string | null]>([
  ['/', ' /a//b/./c/../d/ ', '/a/b/d'],
  ['/', '/../../etc', '/etc'],
  ['/', '/..', '/'],
  ['/', 'a/b', null],
  ['/', ' ', null],
  ['/', 'C:\\a', null],
  ['\\', 'C:/Users/Ada\\x\\', 'c:\\Users\\Ada\\x'],
  ['\\', 'c:\\', 'c:\\'],
  ['\\', 'C:\\a\\..\\..\\b', 'c:\\b'],
  ['\\', '\\\\server\\share\\a\\..', '\\\\server\\share'],
  ['\\', 'C:a', null],
  ['\\', '\\a', null],
  ['\\', '/a', null],
])('with %s, %j becomes %j', (sep, raw, path) => {
  expect(normalizeFsPath(raw, sep)).toBe(path);
});

test('a path needs a declared scope that covers it, the narrowest first', () => {
  const roots = { home: '/home/ada', documents: '/home/ada/Documents', downloads: '/home/ada/Downloads/' };
  const isPicked = (path: string) => path === '/home/ada/Documents/picked.txt';
  const check = (path: string, ...scopes: Parameters<typeof checkFsScope>[1]) => {
    const result = checkFsScope(path, scopes, { roots, privatePaths: [], isPicked });
    return result.ok ? result.scope : result.reason;
  };
  expect(check('/home/ada/Documents/picked.txt', 'home', 'documents', 'picked')).toBe('picked');
  expect(check('/home/ada/Documents', 'home', 'documents', 'picked')).toBe('documents');
  expect(check('/home/ada/Downloads/x', 'downloads')).toBe('downloads');
  expect(check('/home/ada/Documents2/x', 'documents')).toBe('out_of_scope');
  expect(check('/home/ada/Documents/../secret', 'documents')).toBe('out_of_scope');
  expect(check('/home/ada/x')).toBe('out_of_scope');
  expect(check('/home/ada/work/.env', 'home')).toBe('home');
  for (const path of ['.ssh/id', 'work/../.profile', '.config/autostart/x.desktop', 'snap/browser/common']) {
    expect(check(`/home/ada/${path}`, 'home', 'documents')).toBe('out_of_scope');
  }
  expect(check('x', 'home')).toBe('relative');
  const withoutDocuments = { roots: { ...roots, documents: '/home/ada/' }, privatePaths: [], isPicked };
  expect(checkFsScope('/home/ada/.ssh/id', ['documents'], withoutDocuments)).toMatchObject({ ok: false });
});

test.each<[granted: string[], path: string, isCovered: boolean]>([
  [['/home/ada'], '/home/ada/work/.env', true],
  [['/home/ada'], '/home/ada/.ssh/id', false],
  [['/home'], '/home/ada/.config/autostart/x.desktop', false],
  [['/'], '/home/ada/snap/browser', false],
  [['/'], '/srv/.hidden', true],
  [['/', '/home/ada/.ssh'], '/home/ada/.ssh/id', true],
  [['/home/ada/.bashrc'], '/home/ada/.bashrc', true],
  [['/home/ada/.bashrc'], '/home/ada/.profile', false],
])('if the user picked %j, %s is covered: %s', (granted, path, isCovered) => {
  expect(pickedCovers(granted, path, '/', '/home/ada/')).toBe(isCovered);
});
