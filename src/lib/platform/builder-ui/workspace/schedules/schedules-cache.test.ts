import { expect, test } from 'vitest';
import { rememberSchedules, schedulesCache } from './schedules-cache.ts';

test('the 21st app evicts the one that was written least recently', () => {
  const write = (app: number) => rememberSchedules(`app-${app}`, { tasks: [], quota: { used: 0, cap: null } });
  for (let app = 1; app <= 20; app++) write(app);
  write(1);
  write(21);
  expect([1, 2, 3, 21].map(app => schedulesCache.has(`app-${app}`))).toEqual([true, false, true, true]);
});
