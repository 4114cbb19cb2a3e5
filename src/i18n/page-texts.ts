// What pages get of the message catalogs. Runs at build time.
import compileMessage from 'icu-minify/compile';
import type { MessageTree } from './translator.ts';

/** The parts that pages use. The others are texts of the service's web pages. */
export const PAGE_TEXTS = [
  'appCategories',
  'appRunner',
  'builder',
  'common',
  'console',
  'rarezaz',
  'runtime',
  'schedules',
  'thinking',
] as const;

/** Parses the messages, so that pages needn't load a parser for them and use it on every start. */
export const compilePageTexts = (catalog: MessageTree): object =>
  Object.fromEntries(PAGE_TEXTS.map(name => [name, compileTexts(catalog[name] ?? {})]));

function compileTexts(texts: MessageTree[string]): unknown {
  if (typeof texts === 'string') return compileMessage(withPlainCounts(texts));
  if (Array.isArray(texts)) return texts;
  // The phrases for the Builder's tools aren't ICU messages.
  const compile = (key: string, value: MessageTree[string]) => (key === 'tools' ? value : compileTexts(value));
  return Object.fromEntries(Object.entries(texts).map(([key, value]) => [key, compile(key, value)]));
}

/**
 * In a plural, "#" means the formatted number. The browser takes 20 ms to prepare number formats, which would hold up
 * the launchpad's first paint for the sake of a comma in "1,000 apps".
 */
const withPlainCounts = (message: string): string =>
  message.replace(/\{(\w+), plural,((?:[^{}]|\{[^{}]*\})*)\}/g, (plural, name) => plural.replaceAll('#', `{${name}}`));
