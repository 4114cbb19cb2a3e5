// Office documents are ZIP archives from untrusted sources, so they are only ever unpacked within a size limit.
import { type ZipLimits, ZipReader } from '#infra/zip-reader.ts';

const LIMITS: ZipLimits = { maxBytes: 256 * 1024 * 1024, maxEntries: 10_000 };
/** Leaves out images, and nested archives, which the workbook parser would unpack too. */
const WORKBOOK_PART = /\.(xml|rels|bin|vml)$/i;

/** Unpacks one entry. Throws if it is missing, corrupt or too large. */
export async function readArchiveEntry(bytes: Uint8Array, name: string): Promise<Uint8Array> {
  const entry = await new ZipReader(bytes, LIMITS).read(name);
  if (!entry) throw new Error(`the archive has no entry ${name}`);
  return entry;
}

/**
 * Repacks a zipped workbook without compression, because the parser inflates without a limit. Other formats
 * are returned unchanged.
 */
export async function inflateWorkbook(bytes: Uint8Array): Promise<Uint8Array> {
  if (String.fromCharCode(...bytes.subarray(0, 2)) !== 'PK') return bytes;
  const zip = new ZipReader(bytes, LIMITS);
  const parts: Record<string, Uint8Array> = {};
  for (const name of zip.names) {
    const part = WORKBOOK_PART.test(name) && (await zip.read(name));
    if (part) parts[name] = part;
  }
  const { zipSync } = await import('fflate');
  return zipSync(parts, { level: 0 });
}
