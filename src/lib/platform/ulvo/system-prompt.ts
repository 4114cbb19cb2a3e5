/*
 * Puts together the system prompt of an inner agent from fixed English texts and the agent's own
 * settings. The persona comes first, set off by a rule, then the base text, the web instructions
 * if the agent may use the web, and last the steer towards the user's language.
 */
import { buildLocaleSteer } from '../agent/locale-steer.ts';

export interface PromptOptions {
  readonly persona?: string | undefined;
  readonly appName: string;
  readonly web: boolean;
  /** Whether the provider runs web searches itself. */
  readonly nativeWebSearch: boolean;
  readonly locale?: string | undefined;
}

const baseText = (appName: string): string =>
  `You are an AI assistant embedded in the Kivo application "${appName}". ` +
  'You may call the Kivo operation tools that you are given, to read app data or to perform pure computations. ' +
  'Actions with side effects are carried out by the application after you return. ' +
  'Be concise, prefer tool calls over speculation, and never invent data.';

/**
 * Shared by both web texts, so a change here reaches agents with and without search.
 */
const GIVE_UP_EARLY =
  'If a few attempts do not surface the data, STOP and report what you found or that the data is unavailable; ' +
  'do not repeat similar attempts.';

const WEB_WITH_SEARCH =
  'You also have WebFetch and WebSearch to pull live information from the internet. ' +
  `Use them sparingly: at most a handful of fetches or searches. ${GIVE_UP_EARLY}`;

const WEB_WITHOUT_SEARCH =
  'You also have WebFetch to pull live information from a URL when the task needs data that the app does not hold. ' +
  'WebSearch is not available in this session, so go straight to known or likely URLs. ' +
  `Use WebFetch sparingly: at most a handful of fetches. ${GIVE_UP_EARLY}`;

export function buildInnerAgentSystemPrompt({ persona, appName, web, nativeWebSearch, locale }: PromptOptions): string {
  // Parts that do not apply are undefined, false or empty, and the filter drops them. A persona of
  // blanks trims to an empty string, so its rule disappears too. The parts bring their own
  // separators, as they are joined without any.
  return [
    persona?.trim() && `${persona.trim()}\n\n---\n\n`,
    baseText(appName),
    web && ` ${nativeWebSearch ? WEB_WITH_SEARCH : WEB_WITHOUT_SEARCH}`,
    locale && `\n\n${buildLocaleSteer(locale)}`,
  ]
    .filter(Boolean)
    .join('');
}
