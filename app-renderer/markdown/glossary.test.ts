import { expect, test } from 'vitest';
import { type DocumentNode, glossaryTreePlugin } from './glossary.ts';

const text = (value: string): DocumentNode => ({ type: 'text', value });
const element = (tagName: string, ...children: DocumentNode[]): DocumentNode => ({
  type: 'element',
  tagName,
  children,
});

/** Serializes the tree, with marked terms in brackets. */
const written = ({ value, properties, children = [] }: DocumentNode): string =>
  properties ? `[${properties.dataGlossaryTerm}]` : (value ?? children.map(written).join(''));

function mark(terms: string[], tree: DocumentNode): string {
  glossaryTreePlugin(terms.map(term => ({ term, definition: '' })))()(tree);
  return written(tree);
}

test.each([
  [['API'], 'The api, APIs, an API_KEY, API.', 'The [api], APIs, an API_KEY, [API].'],
  [['R&D'], 'R&Ds', '[R&D]s'],
  [['发票'], '电子发票号码', '电子[发票]号码'],
  [['cash', ' cash flow '], 'cash flow and cash', '[cash flow] and [cash]'],
  [[' ', ''], 'nothing', 'nothing'],
])('%j in "%s"', (terms, content, expected) => {
  expect(mark(terms, element('p', text(content)))).toBe(expected);
});

test('terms in code and links are not marked', () => {
  const tree = element(
    'div',
    element('p', text('x'), element('code', text('x')), element('a', element('em', text('x')))),
  );
  expect(mark(['x'], tree)).toBe('[x]xx');
});
