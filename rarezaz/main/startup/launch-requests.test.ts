import { expect, test, vi } from 'vitest';
import { RecordingShell } from '#test/fakes/shell/recording-shell.ts';
import { LaunchRequests, parseDeepLink } from './launch-requests.ts';

test.each([
  ['kivo://open/a%2Fb%20c', { route: '/app/a%2Fb%20c' }],
  ['kivo://open/a/ignored?and=this', { route: '/app/a' }],
  ['kivo://install/a', { route: '/install/a' }],
  ['kivo://auth/kv_1%2B2', { route: '/', token: 'kv_1+2' }],
  ['kivo://open/%zz', undefined],
  ['kivo://open/', undefined],
  ['kivo://constructor/a', undefined],
  ['kivo:open/a', undefined],
  ['https://open/a', undefined],
  ['kivo://', undefined],
])('%s', (link, expected) => {
  expect(parseDeepLink(link)).toEqual(expected);
});

test('queues early requests and delivers each exactly once', () => {
  const shell = new RecordingShell();
  const launchRequests = new LaunchRequests(shell);
  const receiver = { route: vi.fn(), file: vi.fn(), token: vi.fn() };
  shell.emit('open-url', 'kivo://auth/first');
  shell.emit('open-file', '/tmp/some-file');
  shell.emit('second-start', ['--hidden', 'kivo://install/x', 'kivo://auth/second', 'app.kivoapp', 'other.txt']);
  launchRequests.addArguments(['kivo://open/y']);

  expect(launchRequests.begin(receiver)).toEqual({
    routes: ['/', '/install/x', '/', '/app/y'],
    files: ['/tmp/some-file', 'app.kivoapp'],
    token: 'second',
  });
  expect([receiver.route, receiver.file, receiver.token].flatMap(({ mock }) => mock.calls)).toEqual([]);

  shell.emit('second-start', ['kivo://open/z', 'late.kivoapp', 'kivo://auth/third']);
  expect(receiver.route.mock.calls).toEqual([['/app/z'], ['/']]);
  expect(receiver.file.mock.calls).toEqual([['late.kivoapp']]);
  expect(receiver.token).toHaveBeenLastCalledWith('third');
});

test.each([
  [[], ['/']],
  [['notes.txt'], ['/']],
  [['--hidden'], []],
  [['kivo://unknown/a'], []],
  [['a.kivoapp'], []],
])('a second start with the arguments %j asks for the routes %j', (argv, routes) => {
  const shell = new RecordingShell();
  const launchRequests = new LaunchRequests(shell);
  const receiver = { route: vi.fn(), file: vi.fn(), token: vi.fn() };
  shell.emit('second-start', argv);
  expect(launchRequests.begin(receiver).routes).toEqual(routes);
  shell.emit('second-start', argv);
  expect(receiver.route.mock.calls.flat()).toEqual(routes);
});

test.each([
  ['file:///home/ada/My%20apps/%E6%9C%AC.kivoapp', ['/home/ada/My apps/本.kivoapp']],
  ['/home/ada/100%.KIVOAPP', ['/home/ada/100%.KIVOAPP']],
  ['file://elsewhere/a.kivoapp', []],
  ['file:///home/ada/notes.txt', []],
  ['kivo://open/a.kivoapp', []],
])('the argument %s names the package files %j', (argument, files) => {
  const launchRequests = new LaunchRequests(new RecordingShell());
  launchRequests.addArguments([argument]);
  expect(launchRequests.begin({ route: vi.fn(), file: vi.fn(), token: vi.fn() }).files).toEqual(files);
});
