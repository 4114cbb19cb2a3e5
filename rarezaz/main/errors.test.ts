import { expect, test } from 'vitest';
import { failure } from './errors.ts';
import { makeT } from './i18n.ts';

test('a full disk is reported in the user’s language', () => {
  const error = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  expect(failure(error, makeT('ja'))).toMatchObject({
    code: 'disk_full',
    message: expect.stringMatching(/^ディスクに空きがありません/),
  });
});
