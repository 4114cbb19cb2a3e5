/*
 * Runs `ZipReader` over small in-memory archives. Some come straight from fflate; others are
 * patched byte by byte after zipping, because fflate would not write a wrong checksum or shared
 * data itself. Overlaps are refused by the constructor, while damage and excess size only show up
 * in `read`.
 */
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { ZipLimitError, ZipReader } from './zip-reader.ts';

const LIMITS = { maxBytes: 100, maxEntries: 3 };

test.each([0, 6] as const)('the byte limit covers all entries together at compression level %i', async level => {
  const zip = new ZipReader(
    zipSync({ a: new Uint8Array(60), b: new Uint8Array(40), c: new Uint8Array(1) }, { level }),
    LIMITS,
  );
  // 60 + 40 bytes spend the limit of 100 exactly, which is still allowed. The single byte of `c`
  // takes the balance to -1.
  expect(await zip.read('a')).toHaveLength(60);
  expect(await zip.read('b')).toHaveLength(40);
  await expect(zip.read('c')).rejects.toThrow(ZipLimitError);
});

test('reads a ZIP64 archive with a data descriptor and a comment', async () => {
  const archive = Buffer.from(
    'UEsDBC0ACAAIAAAAIQAAAAAA//////////8FABQAYS50eHQBABAAAAAAAAAAAAAAAAAAAAAAAMtIzcnJV8hAkABQSwcIgIj55QoAAAAAAAAA' +
      'EQAAAAAAAABQSwECLQMtAAgACAAAACEAgIj55f//////////BQAUAAAAAAAAAAAAgAEAAAAAYS50eHQBABAAEQAAAAAAAAAKAAAAAAAAAFBL' +
      'BgYsAAAAAAAAAC0ALQAAAAAAAAAAAAEAAAAAAAAAAQAAAAAAAABHAAAAAAAAAFkAAAAAAAAAUEsGBwAAAACgAAAAAAAAAAEAAABQSwUGAAAA' +
      'AAEAAQBHAAAAWQAAAAIAaGk=',
    'base64',
  );
  const zip = new ZipReader(archive, LIMITS);
  expect([...zip.names]).toEqual(['a.txt']);
  expect(`${await zip.read('a.txt')}`).toBe('hello hello hello');
});

test('refuses an entry whose data was damaged', async () => {
  const archive = Buffer.from(zipSync({ a: Buffer.from('1250') }, { level: 0 }));
  // Level 0 stores the text as it is, so it can be found and changed to `9250` while the checksum
  // still belongs to `1250`.
  archive.write('9', archive.indexOf('1250'));
  await expect(new ZipReader(archive, LIMITS).read('a')).rejects.toThrow('damaged');
});

test('refuses entries that share their data, which could be inflated over and over', () => {
  const archive = Buffer.from(zipSync({ first: new Uint8Array(1000), second: new Uint8Array() }, { level: 0 }));
  // A name follows the 46 fixed bytes of its central header, and its last occurrence is the one in
  // the central directory.
  const centralHeader = (name: string) => archive.lastIndexOf(name) - 46;
  archive.copy(archive, centralHeader('second') + 20, centralHeader('first') + 20, centralHeader('first') + 28);
  // Both entries now claim the same 1000 bytes at offset 0. Their sum of 2000 exceeds the
  // archive's length of about 1200.
  archive.writeUInt32LE(0, centralHeader('second') + 42);
  expect(() => new ZipReader(archive, LIMITS)).toThrow('overlap');
});
