/*
 * Supplies fixed answers in place of a model: for single operations, for streams and agents, for
 * the Builder and for session names. The stream scripts return plain lists of events, while the
 * Builder is a generator that can wait for an answer. Generated images go into the service's file
 * map, from which the app file route serves them.
 */
import { randomUUID } from 'node:crypto';
import type { Scripts, ServiceState } from '../service-state.ts';
import { builderConversation } from './builder-conversation.ts';

/** The scripted answers of `npm run dev` and the tests. Each call returns a new object, which a test may modify. */
export const createScripts = (): Scripts => ({
  operations: {
    'platform.ai.generate': ({ prompt }) => ({ text: `An answer to: ${prompt}` }),
    'platform.ai.describeImage': () => ({ text: 'A picture.' }),
    'platform.ai.generateImage': ({ prompt }, appId, service) => drawPrompt(String(prompt), appId, service),
    'platform.geo.geocode': () => ({ found: false, results: [] }),
  },
  // Each delta carries only its own piece of text, unlike the `assistant-text` events of the
  // Builder, which repeat the text so far.
  ai: ({ params }) => [
    { t: 'delta', text: 'An answer to: ' },
    { t: 'delta', text: String(params.prompt) },
    { t: 'done' },
  ],
  agent: ({ prompt }) => [
    { type: 'assistant-text', text: `You said: ${prompt}` },
    { type: 'result', text: `You said: ${prompt}` },
    { type: 'done' },
  ],
  builder: builderConversation,
  // An empty text gives an empty name, which the naming route reports as `skip`.
  sessionName: text => text.slice(0, 40),
});

/** Stores an SVG that shows the prompt as text. */
function drawPrompt(prompt: string, appId: string, { files }: ServiceState): object {
  const fileId = randomUUID();
  const mimeType = 'image/svg+xml';
  // Without `<` and `&` the prompt cannot open a tag or an entity, so the SVG stays well-formed:
  // “a<b” becomes “ab”.
  const text = `<text x="20" y="200">${prompt.replace(/[<&]/g, '')}</text>`;
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 400 400">${text}</svg>`;
  // Has to be stored under the id that the address below contains, since the file route looks it
  // up by that id alone.
  files.set(fileId, { bytes: new TextEncoder().encode(svg), mimeType });
  const url = `/api/apps/${encodeURIComponent(appId)}/file/${fileId}`;
  return { fileId, url, name: 'image.svg', mimeType, used: files.size, remaining: 10, cap: 10 };
}
