import { expect, test } from 'vitest';
import { pinRequestDeviceId, remapRequestEffort, rewriteRequestModel } from './request-rewrite.ts';

test.each([
  [
    String.raw`{ "9": 12345678901234567891, "1": [1.0, 1e400, {"model": "x"}], "model" : "a", "s": "\u00e9 \" ,:} \\" }`,
    String.raw`{"9":12345678901234567891,"1":[1.0,1e400,{"model":"x"}],"model":"b","s":"\u00e9 \" ,:} \\"}`,
  ],
  [String.raw`{"mod\u0065l": {"a": []}}`, String.raw`{"mod\u0065l":"b"}`],
  ['{"model":"b","model":"a"}', '{"model":"b","model":"b"}'],
  [' { } ', '{"model":"b"}'],
  ['{ "model": "b" }', '{ "model": "b" }'],
  ['["model"]', '["model"]'],
  ['{"model":', '{"model":'],
])('setting the model in %s keeps every other token', (body, expected) => {
  expect(rewriteRequestModel(body, 'b')).toBe(expected);
});

test('a string of many megabytes of escapes is rewritten', () => {
  const prompt = JSON.stringify('"\n'.repeat(3_000_000));
  expect(rewriteRequestModel(`{"prompt":${prompt}}`, 'b') === `{"prompt":${prompt},"model":"b"}`).toBe(true);
});

test.each([
  ['xhigh', 'max'],
  ['high', undefined],
  ['low', undefined],
  ['constructor', undefined],
])('the effort %s becomes %s', (effort, mapped) => {
  const body = `{"output_config": {"effort": "${effort}"}}`;
  const expected = mapped ? `{"output_config":{"effort":"${mapped}"}}` : body;
  expect(remapRequestEffort(body, { xhigh: 'max', high: 'high' })).toBe(expected);
});

test.each([
  ['{"2":1, "device_id":null, "1":9007199254740993}', '{"2":1,"device_id":"ff","1":9007199254740993}'],
  ['user_0a_account__session_1', 'user_ff_account__session_1'],
  ['{"device_id": "ff"}', undefined],
  ['{"session": 1}', undefined],
  ['user_0A_account_', undefined],
  ['user_0a_session_1', undefined],
])('the user id %s becomes %s', (userId, pinned) => {
  const body = JSON.stringify({ metadata: { user_id: userId } }, null, 2);
  expect(pinRequestDeviceId(body, 'ff')).toBe(pinned ? JSON.stringify({ metadata: { user_id: pinned } }) : body);
});
