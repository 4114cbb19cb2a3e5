// The scripted Builder. Whatever the first prompt says, it asks one question and proposes three designs; once one is
// picked, it builds a checklist app step by step.
import { setTimeout as sleep } from 'node:timers/promises';
import { specTarget } from '#platform/dsl/access/permissions.ts';
import type { DesignProposal, DesignProposals } from '#platform/dsl/document/design-proposals.ts';
import type { BuilderEvent, BuilderInvokeRequest } from '#rarezaz/shared/stream-relay.ts';
import type { BuilderTranscript } from '../builder-transcript.ts';
import type { ServiceApp, ServiceState } from '../service-state.ts';
import { buildSteps, checklistProposals } from './checklist-app.ts';

/** Slow enough to watch. */
const EVENT_INTERVAL_MS = 70;

/**
 * What one turn works with, bundled so that the generators below can pass it on whole.
 */
interface Conversation {
  readonly request: BuilderInvokeRequest;
  readonly service: ServiceState;
  readonly app: ServiceApp;
  readonly transcript: BuilderTranscript;
}

/**
 * Wraps the events of `reply` with what a turn needs around them: pauses, running token counts and
 * the closing `result` and `done`.
 */
export async function* builderConversation(
  request: BuilderInvokeRequest,
  service: ServiceState,
): AsyncGenerator<BuilderEvent> {
  const app = service.apps.get(request.appId);
  // An unknown app ends the turn with this one event, without `result` or `done`.
  if (!app) return yield { type: 'error', message: 'App not found' };
  const transcript = service.builderTranscript(app.id, request.sessionId);
  let outputTokens = 0;
  // A function, so that each call reads the count at that moment. It grows by 20 per event: a tool
  // result that comes third is followed by a usage of 60 output tokens.
  const usage = () => ({ input_tokens: 900, cache_read_input_tokens: 2700, output_tokens: outputTokens });
  for await (const event of reply({ request, service, app, transcript })) {
    yield event;
    outputTokens += 20;
    if (event.type === 'tool-result') yield { type: 'usage', usage: usage() };
    // Not after a question: the script must be waiting for the answer by the time the client can send one.
    if (event.type !== 'ask-user-question') await sleep(EVENT_INTERVAL_MS, undefined, { ref: false });
  }
  // Reached once `reply` has run out, so this usage covers the whole turn.
  yield { type: 'result', subtype: 'success', usage: usage() };
  yield { type: 'done' };
}

/**
 * Chooses the next part of the script from the tool calls in the transcript; nothing else is
 * remembered between turns. The order of the checks matters: a prompt that names a design builds
 * it even after an earlier build, and only other prompts then get the closing text.
 */
async function* reply(conversation: Conversation): AsyncGenerator<BuilderEvent> {
  const { request, transcript } = conversation;
  const calls = transcript.messages
    .flatMap(message => (message.role === 'assistant' ? message.blocks : []))
    .filter(block => block.kind === 'tool');
  // The last proposal counts, because later rounds keep the names of the designs but change their
  // colours.
  const proposals = calls.findLast(({ name }) => name === 'propose_designs')?.input as DesignProposals | undefined;
  if (!proposals) return yield* interview(conversation);
  // The pick message quotes the option's name in every interface language.
  const picked = proposals.options.find(({ name }) => request.prompt.includes(name));
  if (picked) return yield* build(conversation, proposals, picked);
  if (calls.some(({ name }) => name === 'add_component')) {
    return yield* typed('assistant-text', 'This Builder follows a script, and the script ends here.');
  }
  // Counts the rounds so far, which is also the number of the next one, since the first was round
  // 0. After one proposal this is 1, which moves the hue of “Tidy desk” from 210 to 280.
  const round = calls.filter(({ name }) => name === 'propose_designs').length;
  // The feedback is what follows the last colon, ASCII or full-width, or the whole prompt if it
  // has none. The title is taken from the last proposal, so it survives each round.
  yield* propose(conversation, proposals.preview.title, round, request.prompt.split(/[:：]/).at(-1));
}

/**
 * The first turn, which stays open across the question: the designs follow in the same turn once
 * the answer is in.
 */
async function* interview(conversation: Conversation): AsyncGenerator<BuilderEvent> {
  const { request, app, transcript } = conversation;
  yield { type: 'boot', phase: 'container' };
  yield { type: 'boot', phase: 'runner' };
  yield* typed('thinking', 'A checklist fits this: one table, a field for new entries and a button to tick them off.');
  yield* typed('assistant-text', 'I can build that as a checklist. One question first.');
  // The client sends this id back with its answer, and the transcript matches the two by it.
  const questionId = crypto.randomUUID();
  const question = 'What should the app be called?';
  const options = [
    { label: 'Errands', description: 'For things to get done this week' },
    { label: 'Someday', description: 'For plans without a date' },
  ];
  yield { type: 'ask-user-question', questionId, questions: [{ header: 'Name', question, options }] };
  // The turn pauses here until the answer route hands the answers to the transcript. They are
  // keyed by the text of the question, so the lookup below must use the same string. A missing or
  // empty answer gives the title “Checklist”.
  const answers = await transcript.waitForAnswers(questionId);
  yield { type: 'question-answered', questionId, answers };

  // Braces would be read as a template in the app's texts.
  const title = answers[question]?.replace(/[{}]/g, '').slice(0, 40) || 'Checklist';
  // The stored session is renamed as well as the client's, so that the session list shows the
  // title later. If the session is not in the list, only the event goes out.
  const session = app.builderSessions.find(({ id }) => id === request.sessionId);
  if (session) session.name = title;
  yield { type: 'session-renamed', name: title };
  yield* toolCall('get_spec_outline', {});
  yield* toolCall('describe_component', { type: 'List' });
  yield* propose(conversation, title, 0);
}

/**
 * The whole proposal is the tool's input. That is how it gets into the transcript, where `reply`
 * finds it on the next turn.
 */
function* propose({ app }: Conversation, title: string, round: number, userFeedback?: string): Generator<BuilderEvent> {
  yield* toolCall('propose_designs', { ...checklistProposals(title, specTarget(app.spec.meta), round), userFeedback });
  yield* typed('assistant-text', 'Pick the direction you like, or tell me what to change.');
}

/**
 * Plays the build steps as tool calls and shows the draft after each one.
 */
function* build({ service, app }: Conversation, { preview }: DesignProposals, option: DesignProposal) {
  yield* typed('assistant-text', `Building ${preview.title} in the “${option.name}” design.`);
  const steps = buildSteps(app.spec.meta, preview.title, option);
  for (const step of steps) {
    yield* toolCall(step.tool, step.input);
    // Only the finished draft is stored, so a turn that stops halfway leaves the app's saved
    // document as it was. Saving comes before the last `spec-updated`, so a client that reacts to
    // that event finds the new draft.
    if (step === steps.at(-1)) service.saveDraft(app, step.spec, 'builder', `Build **${preview.title}**`);
    yield { type: 'spec-updated', spec: step.spec, warnings: step.warnings ?? [] };
  }
  yield* typed('assistant-text', 'It is ready. Try it in the preview, then run it.');
}

/** Streams a text a few words at a time. Each event carries the whole text so far. */
function* typed(type: 'thinking' | 'assistant-text', text: string): Generator<BuilderEvent> {
  const words = text.split(' ');
  // The loop stops short of the full text, which is sent once below. Seven words go out as 3, 6
  // and 7; six words as 3 and 6.
  for (let count = 3; count < words.length; count += 3) yield { type, text: words.slice(0, count).join(' ') };
  yield { type, text };
}

/**
 * The result follows at once, and `builderConversation` adds a usage event after it.
 */
function* toolCall(name: string, input: object): Generator<BuilderEvent> {
  yield { type: 'tool-use', name, input };
  yield { type: 'tool-result', content: 'ok' };
}
