// The Responses API is used statelessly: a reasoning item's encrypted content travels to the client inside the
// signature of a thinking block, and is replayed from there with the next request.
import { parseJson, recordOf, textOf } from '#base/records.ts';

const REASONING_SIG_PREFIX = 'oair1:';

const idMember = (id: unknown) => (typeof id === 'string' ? { id } : {});

export function packReasoningSignature(id: unknown, encryptedContent: unknown): string {
  const ec = textOf(encryptedContent);
  return ec && REASONING_SIG_PREFIX + JSON.stringify({ ...idMember(id), ec });
}

/** Returns undefined for a signature from any other source. */
export function unpackReasoningSignature(signature: unknown): { id?: string; encrypted_content: string } | undefined {
  const text = textOf(signature);
  if (!text.startsWith(REASONING_SIG_PREFIX)) return undefined;
  const { id, ec } = recordOf(parseJson(text.slice(REASONING_SIG_PREFIX.length)));
  return textOf(ec) ? { ...idMember(id), encrypted_content: textOf(ec) } : undefined;
}
