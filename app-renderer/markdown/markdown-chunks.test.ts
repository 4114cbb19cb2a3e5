import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import { expect, test } from 'vitest';
import { markdownChunks } from './markdown-chunks.ts';
import { markdownExtensions } from './markdown-elements.tsx';

const html = (text: string) =>
  renderToStaticMarkup(createElement(Markdown, { remarkPlugins: markdownExtensions }, text));

test.each([
  ['blocks', '# A\n\nb\nc\n\n| d |\n| - |\n\n> e\n\n**f**', 5],
  ['loose lists', '1. a\n\n2. b\n\n   c\n\n- d\n\n- e\n\nf', 2],
  ['nested fences', '````md\n```\n\na\n\n```\n````\n\n~~~\n\nb\n ~~~\n\nc', 3],
  ['a fence in a list', '- ```\n  a\n\n  ```\n\nb\n\n```\n\nc\n```', 3],
  ['inline code like a fence', '```a```\n\n```\n\nb\n```', 2],
  ['an unfinished fence', 'a\n\n```\nb\n\nc', 2],
  ['a link definition', '[a]\n\nb\n\n[a]: https://example.test', 1],
])('the chunks of %s render like the whole', (_, text, count) => {
  const chunks = markdownChunks(text, 1);
  expect(chunks).toHaveLength(count);
  expect(chunks.map(html).join('\n')).toBe(html(text));
});
