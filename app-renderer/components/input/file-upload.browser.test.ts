import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { type AppStage, openAppStage } from '#test/support/pages/app-stage.ts';

/** The requests that the service received, in order. */
let log: string[];
let stage: AppStage;
beforeAll(async () => {
  stage = await openAppStage({ runOperation: ({ params }) => log.push(`stored ${params?.file}`) });
  await stage.page.route('**/api/run/upload', route => {
    const name = /filename="(.*?)"/.exec(route.request().postData() ?? '')?.[1] ?? '';
    log.push(`upload ${name}`);
    if (name === 'full') return route.fulfill({ status: 413, json: { error: 'Cap', code: 'storage_cap_exceeded' } });
    if (name === 'bad') return route.fulfill({ status: 400, json: { error: 'Not that one' } });
    return route.fulfill({ json: { file: { id: `id-${name}`, name, size: 1, mimeType: 'text/plain' } } });
  });
});
afterAll(() => stage.close());
beforeEach(() => {
  log = [];
});

function showUpload(multiple: boolean): Promise<void> {
  const store = (file: string) => ({ type: 'operation.call', operation: 'store', params: { file } });
  const onChange = [store('{{ this.id }}'), store('{{ this.type }}')];
  return stage.showNodes([{ type: 'FileUpload', multiple, onChange }]);
}

async function pick(...names: string[]): Promise<void> {
  const chooser = stage.page.waitForEvent('filechooser');
  await stage.page.getByRole('button', { name: 'Choose file' }).click();
  await (await chooser).setFiles(names.map(name => ({ name, mimeType: 'text/plain', buffer: Buffer.from('x') })));
}

const shows = (text: string) => stage.page.getByText(text, { exact: true }).waitFor();

test('files are uploaded one after another, each followed by its whole onChange chain', async () => {
  await showUpload(true);
  await pick('a', 'b');
  await shows('Uploaded: b');
  const stored = (name: string) => [`upload ${name}`, `stored id-${name}`, 'stored text/plain'];
  expect(log).toEqual([...stored('a'), ...stored('b')]);
});

test.each([
  ['full', "Upload failed: this app's file storage is full."],
  ['bad', 'Not that one'],
])('the failure of %j stops the remaining files, and the next pick clears it', async (name, message) => {
  await showUpload(true);
  await pick(name, 'never');
  await shows(message);
  expect(await stage.page.locator('input').inputValue()).toBe('');
  await pick('a');
  await shows('Uploaded: a');
  expect(log.filter(entry => entry.startsWith('upload'))).toEqual([`upload ${name}`, 'upload a']);
});

test('a drop counts as a pick, of its first file unless several are allowed', async () => {
  await showUpload(false);
  const dataTransfer = await stage.page.evaluateHandle(() => {
    const transfer = new DataTransfer();
    for (const name of ['a', 'b']) transfer.items.add(new File(['x'], name));
    return transfer;
  });
  await stage.page.getByText('Drop or click to upload').dispatchEvent('drop', { dataTransfer });
  await shows('Uploaded: a');
  expect(log).toEqual(['upload a', 'stored id-a', 'stored text/plain']);
});
