/*
 * Runs `ignoredFields` on a small document with mistakes at several depths, then on a complete
 * one. Both tests compare the whole list, so a missing, extra or reordered line fails.
 */
import { expect, test } from 'vitest';
import { REPAIR_DESK } from '#test/documents/repair-desk.ts';
import { ignoredFields } from './ignored-fields.ts';

test('names every field that validation drops, and what it may have meant', () => {
  const children = [
    { type: 'TextInput', bindto: 'name' },
    { type: 'Card', children: [{ type: 'Text', content: { en: 'Hi' }, color: 'red' }] },
    { type: 'Select', options: ['a', { value: 1, label: 'x', lable: 'y' }] },
    { type: 'Button', label: 'Add', onClick: [{ type: 'state.set', target: 'a', value: 1, to: 'b' }] },
  ];
  // `density` is a known field, so its line is about the value: "huge" fails the inner schema, and
  // a fallback lets validation pass.
  const meta = { id: 'a', name: 'A', theme: { preset: 'ocean', density: 'huge' } };
  const document = { version: '0.1', meta, pages: { home: { type: 'Page', children } } };
  // `Text` lists these names ahead of its own.
  const node = 'type, id, showIf, version';
  expect(ignoredFields(document)).toEqual([
    'meta.theme.density is ignored: this value is unknown',
    'pages.home.children.0.bindto is ignored: did you mean "bindTo"?',
    `pages.home.children.1.children.0.color is ignored: the fields here are ${node}, content, variant, size`,
    'pages.home.children.2.options.1.lable is ignored: did you mean "label"?',
    'pages.home.children.3.onClick.0.to is ignored: the fields here are type, target, value',
  ]);
});

test('finds nothing in a complete document', () => {
  expect(ignoredFields(REPAIR_DESK)).toEqual([]);
});
