import type { ReactNode } from 'react';
import { lazyModule, useLazyModule } from '../widgets/lazy-module.ts';

/** The parser is a sixth of an app window's scripts, and most apps don't need it. */
export const markdownModule = lazyModule('Markdown', () => import('./rich-text.tsx'));

/** Markdown without assets or a glossary. Shows the text as it is until the parser has loaded. */
export function MarkdownText({ text }: { readonly text: string }): ReactNode {
  const module = useLazyModule(markdownModule);
  return module ? <module.MarkdownText text={text} /> : <p className="whitespace-pre-wrap">{text}</p>;
}
