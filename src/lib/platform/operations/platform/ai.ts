// Single AI calls without an agent. These handlers run on the service; a desktop host forwards the calls there, so the
// gateway and the image service are imported lazily, and the host never loads them.
import { z } from 'zod';
import { ExpectedError } from '#infra/errors.ts';
import type { MeterIdentity } from '../caller.ts';
import { defineOperation, type OperationContext } from '../operation.ts';
import type { TextRequest } from './ai-text.ts';

const DEFAULT_QUESTION = 'Describe this image in detail. Transcribe any text it contains verbatim.';

/**
 * Leaving it out passes undefined on, and the model call then fills in its own default of 1024.
 */
const maxTokens = z.int().min(1).max(2048).optional().describe('The reply budget in tokens; 1024 by default.');
/**
 * Null is accepted as well as a missing value, and both mean no language instruction. The length
 * isn't checked here: a tag of more than 64 characters passes and is then ignored.
 */
const locale = z.string().nullish().describe('BCP 47 tag of the language to reply in.');
const textResult = z.object({ text: z.string() });

/**
 * Both kinds of operation call this before importing their service, so a call without a payer
 * fails first, whatever else is wrong with it.
 */
function requireMeter({ meter }: OperationContext): MeterIdentity {
  if (meter) return meter;
  throw new ExpectedError(
    'This AI operation is not available from this call site (no billing identity). Call it from an app action, an agent tool loop, a schedule, or a diagnosis run.',
    'ai_billing_unavailable',
  );
}

/**
 * The shared path of the two text operations. They differ only in how they build the request; the
 * payer check, the model call and the result shape are the same.
 */
async function askModel(request: TextRequest, context: OperationContext): Promise<{ text: string }> {
  const meter = requireMeter(context);
  const { generateText } = await import('./ai-text.ts');
  // Putting `meter` back into the context gives `generateText` the type it asks for, in which the
  // payer is required.
  return { text: await generateText(request, { ...context, meter }) };
}

export const aiGenerate = defineOperation({
  description:
    "One fast model call with no tools, memory, web or database access. Params: `prompt`; optional `system`, `maxTokens` (default 1024, at most 2048), `imageFileId` (an uploaded image for the model to look at) and `locale` (in a multilingual app, pass the runtime locale whenever users will read the text). Returns {text} as plain text or Markdown; `streamTo` on the operation.call streams it into a state key while it is generated. Use it to summarise, rewrite, classify, translate, extract or compose, and agent.invoke for work that needs tools. Billed to the app's runtime owner. Not available inside agent tool loops.",
  paramsSchema: z.object({
    prompt: z.string().min(1, 'prompt must not be empty').max(24_000, 'prompt must be at most 24000 characters'),
    system: z.string().max(8000).optional(),
    maxTokens,
    imageFileId: z.string().optional().describe('The `id` that a FileUpload gave an image.'),
    locale,
  }),
  outputSchema: textResult,
  // An unused upload field yields an empty id, which means no image here.
  handler: (params, context) => askModel({ ...params, imageFileId: params.imageFileId || undefined }, context),
});

/**
 * Unlike in `aiGenerate`, the file id is required and an empty one isn't turned into "no image".
 * It goes through as it is and fails with `ai_image_not_found`.
 */
export const aiDescribeImage = defineOperation({
  description:
    'Look at one uploaded image and answer in plain text: describe it, transcribe its visible text, extract facts, or answer `question`. Returns {text}. One fast vision call, billed like platform.ai.generate; call it once per image. Accepts JPEG, PNG, GIF and WebP up to 5 MB. For PDFs and documents use platform.file.extractText, for spreadsheets platform.file.parseExcel.',
  paramsSchema: z.object({ fileId: z.string(), question: z.string().min(1).max(4000).optional(), maxTokens, locale }),
  outputSchema: textResult,
  // The question becomes the prompt, with the default filling in only when it is left out.
  // `options` carries `maxTokens` and `locale`; there is no `system` parameter, so a language
  // instruction is the only system text such a call can have.
  handler: ({ fileId, question = DEFAULT_QUESTION, ...options }, context) =>
    askModel({ ...options, prompt: question, imageFileId: fileId }, context),
});

/**
 * This doesn't go through `askModel`: the payer is counted against an image quota, and no credits
 * are charged. The size pattern is anchored at both ends, so '1536x1024' and 'auto' pass but
 * '12x12' and '10240x1024' don't. It limits the number of digits, not which sizes the provider
 * supports.
 */
export const aiGenerateImage = defineOperation({
  description:
    "Generate one image from `prompt` and store it as a file of the app. Returns {fileId, url, name, mimeType, used, remaining, cap}. To show it, write the result into state and point an Image component's source at `url`, which is same-origin and permanent for the app's viewers. Each successful call takes one from an image quota: the app owner's monthly count by plan in a creator-pays app, otherwise the signed-in viewer's own monthly count, or a small daily pool that all guests share. So generate with care, never in a loop, and reuse images by their `url`. Fails with the code image_quota_exhausted, image_public_quota_exhausted, image_not_configured or image_generation_failed. Takes 10 to 60 seconds. To understand an image use platform.ai.describeImage; to generate text use platform.ai.generate.",
  paramsSchema: z.object({
    prompt: z.string().min(1).max(4000),
    size: z
      .string()
      .regex(/^(auto|\d{3,4}x\d{3,4})$/, "size must look like '1024x1024' (or 'auto')")
      .optional(),
  }),
  outputSchema: z.object({
    fileId: z.string(),
    url: z.string(),
    name: z.string(),
    mimeType: z.string(),
    used: z.number(),
    remaining: z.number(),
    cap: z.number(),
  }),
  async handler({ prompt, size }, context) {
    // The payer is the owner in the billing identity, which need not be the person who is looking
    // at the app.
    const { owner, planCode } = requireMeter(context);
    const { tenantId, appId, sessionId } = context;
    const { generateAppImage } = await import('#modules/imagegen/generate-image.ts');
    // A public owner is passed on without an id, because guests draw on one common pool: the row
    // for guest 'g1' is stored with a null owner. A user is passed with the plan code, which
    // decides the cap, for example 30 images on 'pro'.
    return generateAppImage({
      tenantId,
      appId,
      sessionId,
      prompt,
      size,
      payer: owner.kind === 'public' ? { kind: 'public' } : { kind: 'user', id: owner.id, planCode },
    });
  },
});
