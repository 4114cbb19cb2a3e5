// The service's title step: one small model call through the gateway.
import { errorMessage } from '#base/error-message.ts';
import { fieldAt, textOf } from '#base/records.ts';
import { makeDebug } from '#infra/debug.ts';
import { openOneShotCall, ownerFor, readContentBlocks } from '#infra/llm-proxy/one-shot.ts';
import type { Json } from '#infra/llm-proxy/protocols/anthropic.ts';
import type { SessionNamingRequest, TitleOutcome } from './types.ts';

const NAMING_TOOL = 'record_title';
/**
 * Counted in UTF-16 units, so the cut can leave half a surrogate pair at the end.
 * `nameSessionIfUnlocked` drops that half before it stores the name.
 */
const MAX_NAME_LEN = 80;
const MAX_TOKENS = 64;

const TITLE_TOOL = {
  name: NAMING_TOOL,
  description: 'Record the chosen session title.',
  input_schema: {
    type: 'object',
    properties: {
      title: {
        type: 'string',
        description: 'Concise session title, at most 6 words, no surrounding quotes or trailing punctuation.',
      },
    },
    required: ['title'],
  },
};

const INSTRUCTION =
  "You name a user's app session. Read the content and call record_title with a concise title (at most 6 words, no surrounding quotes, no trailing punctuation).";

const debug = makeDebug('session-naming');

/** A failure of the model call is an outcome; a failure before it is thrown. */
export async function nameTextViaLlm(request: SessionNamingRequest, contextText: string): Promise<TitleOutcome> {
  const { appId, sessionId, locale } = request;
  const scope = { pools: ['session-naming'], sessionId, appId, agentName: 'session-namer', payer: request } as const;
  // Stays outside the `try`: if it throws, there is no call to release, and the error reaches
  // `runSessionNaming`, which returns null without falling back to the prompt.
  const call = await openOneShotCall(scope);
  if (call === 'no_provider') {
    debug('no session-naming provider configured — skipping LLM naming');
    return { kind: 'skip' };
  }
  // A skip, not an error, because `findName` would answer an error by storing the prompt as the
  // name.
  if (call === 'no_credit') {
    debug('owner out of credit — skipping LLM naming', ownerFor(request));
    return { kind: 'skip' };
  }
  try {
    const language = locale ? `Write the title in the "${locale}" locale.` : 'Match the language of the content.';
    const reply = await call.send(MAX_TOKENS, {
      tools: [TITLE_TOOL],
      tool_choice: { type: 'tool', name: NAMING_TOOL },
      system: `${INSTRUCTION} ${language}`,
      messages: [{ role: 'user', content: contextText }],
    });
    const blocks = await readContentBlocks(reply);
    if (!blocks) {
      debug('naming upstream non-ok', { status: reply.status });
      return { kind: 'error' };
    }
    // Strips at most one quote from each end, and does so before trimming: ` "Beds"` becomes
    // `"Beds`, because the space keeps the first quote from being at the start.
    const name = findTitle(blocks)
      .replace(/^["']|["']$/g, '')
      .trim()
      .slice(0, MAX_NAME_LEN);
    // A reply whose title is empty after stripping, such as `""`, counts as a skip, so the prompt
    // isn't used in its place.
    return name ? { kind: 'named', name } : { kind: 'skip' };
  } catch (error) {
    debug('naming call threw', errorMessage(error));
    return { kind: 'error' };
  } finally {
    // Runs after the early returns and after a throw as well, and is awaited, so the call is
    // released before the caller gets the outcome.
    await call.release();
  }
}

/** Some providers ignore the forced tool choice and answer in text. */
function findTitle(blocks: readonly Json[]): string {
  const toolUse = blocks.find(({ type, name }) => type === 'tool_use' && name === NAMING_TOOL);
  const title = textOf(fieldAt(toolUse, 'input', 'title'));
  // A blank tool title counts as no title. The first `text` block comes next, and only if it is
  // absent or has no text value does the first block of whatever type serve.
  return title.trim() ? title : textOf(blocks.find(({ type }) => type === 'text')?.text ?? blocks[0]?.text);
}
