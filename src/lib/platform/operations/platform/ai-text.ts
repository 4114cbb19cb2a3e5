// The model call behind `platform.ai.generate` and `platform.ai.describeImage`.
import { textOf } from '#base/records.ts';
import { ExpectedError } from '#infra/errors.ts';
import { openOneShotCall, readContentBlocks } from '#infra/llm-proxy/one-shot.ts';
import type { ProviderPool } from '#infra/llm-proxy/providers/providers.ts';
import { affinityKey } from '#infra/llm-proxy/providers/selection.ts';
import { loadFileBytes } from '#modules/apps/files/store.ts';
import { buildLocaleSteer } from '#platform/agent/locale-steer.ts';
import type { MeterIdentity } from '../caller.ts';
import type { OperationContext } from '../operation.ts';

/**
 * Only an undefined `imageFileId` means a text request. An empty string would select the vision
 * pools and try to load a file, so a caller that means "no image" must pass undefined.
 */
export interface TextRequest {
  readonly prompt: string;
  readonly system?: string | undefined;
  readonly maxTokens?: number | undefined;
  readonly imageFileId?: string | undefined;
  readonly locale?: string | null | undefined;
}

type MeteredContext = OperationContext & { readonly meter: MeterIdentity };

const DEFAULT_MAX_TOKENS = 1024;
const IMAGE_MIME_TYPES = ['image/jpeg', 'image/png', 'image/gif', 'image/webp'];
const MAX_IMAGE_BYTES = 5 * 1024 * 1024;
/** The locale instruction repeats an unknown locale verbatim, so a long one would get around the limit on `system`. */
const MAX_LOCALE_LENGTH = 64;

/**
 * `release` hangs on the read itself, so it runs after a good reply and after a failed read alike.
 * If opening the call fails, this line is never reached and there is nothing left to release here.
 */
export async function generateText(request: TextRequest, context: MeteredContext): Promise<string> {
  const { response, release } = await openAiGenerateUpstream(request, context);
  return readUpstreamText(response).finally(release);
}

/** Starts the model call. The caller must run `release` once it has read the response, whatever the outcome. */
export async function openAiGenerateUpstream(
  request: TextRequest,
  context: MeteredContext,
  { stream = false } = {},
): Promise<{ response: Response; release: () => Promise<void> }> {
  const { prompt, imageFileId, maxTokens = DEFAULT_MAX_TOKENS } = request;
  const pools = poolsForRequest(request);
  const { appId, meter: payer } = context;
  const call = await openOneShotCall({
    pools,
    sessionId: affinityKey(context),
    appId,
    agentName: 'ai-generate',
    payer,
  });
  if (call === 'no_provider') {
    throw new ExpectedError(
      `No AI model is configured for this AI operation (the platform admin must add a provider in the '${pools.join("' or '")}' pool).`,
      'ai_not_configured',
    );
  }
  if (call === 'no_credit')
    throw new ExpectedError('Not enough credits to run this AI action.', 'insufficient_credits');
  // The call is open from here on. A refused image or a failed send must release it in the catch
  // block; on success that duty passes to the caller along with `release`.
  try {
    // The image is loaded only after the provider and credit checks, so those refusals come before
    // a missing or unsupported image.
    const content =
      imageFileId === undefined ? prompt : [await imageBlock(imageFileId, context), { type: 'text', text: prompt }];
    const system = composeSystemWithLocale(request.system, request.locale);
    // Spreading `false` or an empty string adds no key, so `stream` and `system` are left out of
    // the body instead of being sent empty.
    const body = { ...(stream && { stream }), ...(system && { system }), messages: [{ role: 'user', content }] };
    return { response: await call.send(maxTokens, body), release: call.release };
  } catch (error) {
    await call.release();
    throw error;
  }
}

/**
 * The order is a preference: an image goes to the vision pool if that has a provider, otherwise to
 * the text pool.
 */
const poolsForRequest = ({ imageFileId }: TextRequest): ProviderPool[] =>
  imageFileId === undefined ? ['app-generate'] : ['app-describe-image', 'app-generate'];

async function imageBlock(fileId: string, { tenantId, appId }: OperationContext) {
  // Whatever makes the load fail is reported as a missing file. The lookup includes the app, so
  // another app's file id fails in the same way.
  const { bytes, mimeType } = await loadFileBytes({ tenantId, appId, fileId }).catch(() => {
    throw new ExpectedError('The referenced image file was not found.', 'ai_image_not_found');
  });
  // Stored types may be in mixed case: 'Image/PNG' becomes 'image/png', which passes the list and
  // is sent upstream. A missing type becomes an empty string and is refused.
  const mediaType = (mimeType ?? '').toLowerCase();
  if (!IMAGE_MIME_TYPES.includes(mediaType)) {
    const message =
      mediaType === 'application/pdf'
        ? 'The referenced file is a PDF, not an image — use platform.file.extractText with this same fileId instead.'
        : `The vision input must be a JPEG/PNG/GIF/WebP image (got '${mimeType || 'unknown'}').`;
    throw new ExpectedError(message, 'ai_unsupported_image');
  }
  if (bytes.byteLength > MAX_IMAGE_BYTES)
    throw new ExpectedError('The image is too large for AI input (max 5 MB).', 'ai_image_too_large');
  return { type: 'image', source: { type: 'base64', media_type: mediaType, data: bytes.toBase64() } };
}

function composeSystemWithLocale(system: string | undefined, locale: string | null | undefined): string {
  // The length is measured before trimming, so padding counts towards the 64 characters. A longer
  // tag is ignored, not refused.
  const tag = locale && locale.length <= MAX_LOCALE_LENGTH ? locale.trim() : '';
  return [system, tag && buildLocaleSteer(tag)].filter(Boolean).join('\n\n');
}

async function readUpstreamText(response: Response): Promise<string> {
  const blocks = await readContentBlocks(response);
  if (!blocks) {
    const message = `The AI provider returned an error (HTTP ${response.status}). Try again.`;
    throw new ExpectedError(message, 'ai_upstream_error');
  }
  // Blocks are joined without a separator and trimmed only at the end, so ' Ro' and 'ses ' give
  // 'Roses'. Other block types, such as thinking, add nothing.
  const text = blocks.map(block => (block.type === 'text' ? textOf(block.text) : '')).join('');
  if (text.trim() === '') throw new ExpectedError('The AI model returned an empty reply. Try again.', 'ai_empty');
  return text.trim();
}
