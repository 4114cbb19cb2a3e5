// Provider keys at rest: AES-256-GCM, stored as the Base64 of IV, ciphertext and tag.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;

export function encryptProviderKey(apiKey: string): string {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, readSecret(), iv);
  return Buffer.concat([iv, cipher.update(apiKey, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString('base64');
}

/** A stored value that wasn't encrypted with the configured secret is the key itself. */
export function decryptProviderKey(stored: string): string {
  const blob = decodeBase64(stored);
  if (!blob || blob.length < IV_BYTES + TAG_BYTES || !process.env.KIVO_PROVIDER_KEY_SECRET) return stored;
  const decipher = createDecipheriv(CIPHER, readSecret(), blob.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES });
  decipher.setAuthTag(blob.subarray(-TAG_BYTES));
  try {
    return Buffer.concat([decipher.update(blob.subarray(IV_BYTES, -TAG_BYTES)), decipher.final()]).toString();
  } catch {
    // A plain key can be valid Base64 too; only the tag tells it from a blob.
    return stored;
  }
}

function readSecret(): Uint8Array {
  const secret = decodeBase64(process.env.KIVO_PROVIDER_KEY_SECRET ?? '');
  if (secret?.length !== KEY_BYTES) throw new Error('KIVO_PROVIDER_KEY_SECRET must be the Base64 of 32 bytes');
  return secret;
}

function decodeBase64(text: string): Uint8Array | undefined {
  try {
    return Uint8Array.fromBase64(text);
  } catch {
    return undefined;
  }
}
