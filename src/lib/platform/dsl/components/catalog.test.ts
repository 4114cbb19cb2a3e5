import { describe, expect, expectTypeOf, it, test } from 'vitest';
import { z } from 'zod';
import { parse } from '../expression/evaluate.ts';
import { splitSegments } from '../expression/segments.ts';
import {
  COMPONENT_CATALOG,
  ComponentSchema,
  findComponentDef,
  isBehaviorNode,
  isPageFullBleed,
  isPageUnwrapped,
  type LocalizedNodeOf,
  type NodeOf,
} from './catalog.ts';
import { COMPONENT_EXAMPLES } from './examples.ts';
import type { ComponentNode } from './node.ts';
import * as action from './schemas/action.ts';
import * as ai from './schemas/ai.ts';
import * as behavior from './schemas/behavior.ts';
import * as container from './schemas/container.ts';
import * as data from './schemas/data.ts';
import * as display from './schemas/display.ts';
import * as input from './schemas/input.ts';
import * as layout from './schemas/layout.ts';
import * as status from './schemas/status.ts';

describe('the catalog', () => {
  it('has one row for every component schema', () => {
    const modules = {
      ...action,
      ...ai,
      ...behavior,
      ...container,
      ...data,
      ...display,
      ...input,
      ...layout,
      ...status,
    };
    const schemas: unknown[] = Object.values(modules).filter(
      schema => schema instanceof z.ZodObject && 'type' in schema.shape,
    );
    expect(schemas.filter(schema => !COMPONENT_CATALOG.some(def => def.schema === schema))).toEqual([]);
    expect(new Set(COMPONENT_CATALOG.map(def => def.type)).size).toBe(schemas.length);
  });

  it.each(Object.entries(COMPONENT_EXAMPLES))('has a valid example of %s', (type, example) => {
    const node = JSON.parse(example);
    // Compare for equality: validation strips misspelt props silently.
    expect(findComponentDef(type)?.schema.parse(node)).toEqual(node);
    expect(example).toBe(JSON.stringify(node));
    expect(() => splitSegments(example).expressions.map(parse)).not.toThrow();
  });

  it('answers for nodes of any type', () => {
    expect(
      ['Tick', 'Navbar', 'SideNav', 'WindowShell', 'Text', '__unknown', 'constructor'].map(type => ({
        type,
        known: findComponentDef(type)?.type === type,
        traits: [isBehaviorNode({ type }), isPageUnwrapped({ type }), isPageFullBleed({ type })],
      })),
    ).toEqual([
      { type: 'Tick', known: true, traits: [true, false, false] },
      { type: 'Navbar', known: true, traits: [false, true, false] },
      { type: 'SideNav', known: true, traits: [false, false, true] },
      { type: 'WindowShell', known: true, traits: [false, true, true] },
      { type: 'Text', known: true, traits: [false, false, false] },
      { type: '__unknown', known: false, traits: [false, false, false] },
      { type: 'constructor', known: false, traits: [false, false, false] },
    ]);
    expect(isBehaviorNode(undefined)).toBe(false);
  });
});

test('nodes have exact types', () => {
  expectTypeOf<NodeOf<'Divider'>['label']>().toEqualTypeOf<string | Record<string, string> | undefined>();
  expectTypeOf<LocalizedNodeOf<'Divider'>['label']>().toEqualTypeOf<string | undefined>();
  expectTypeOf<LocalizedNodeOf<'Tabs'>['tabs']>().toEqualTypeOf<{ label: string; children: ComponentNode[] }[]>();
  expectTypeOf<LocalizedNodeOf<'Markdown'>['assets']>().toEqualTypeOf<Record<string, string> | undefined>();
  expectTypeOf<NodeOf<'Table'>>().toExtend<ComponentNode>();
});

const text = { type: 'Text', content: 'Hello' };

describe('a node', () => {
  it('keeps its declared fields, in their declared order', () => {
    const node = {
      color: 'red',
      children: [{ ...text, onClick: [] }],
      title: { en: 'Hello', 'zh-Hans': '你好' },
      version: 7,
      type: 'Card',
    };
    expect(JSON.stringify(ComponentSchema.parse(node))).toBe(
      '{"type":"Card","version":7,"title":{"en":"Hello","zh-Hans":"你好"},"children":[{"type":"Text","content":"Hello"}]}',
    );
  });

  it.each<ComponentNode>([
    { type: 'Divider' },
    { type: 'Page', children: [] },
    { type: '__unknown', originalType: 'Hologram', reason: 'type', children: [text], id: 'a' },
    { type: 'Avatar', fallback: 'Ada' },
    { type: 'Heading', content: '', level: 4 },
    { type: 'Tick', intervalMs: 16, actions: [] },
    { type: 'KeyListener', keys: { 'Mod+S': [], a: { onKeyDown: [] }, constructor: { onKeyUp: [] } } },
    { type: 'ContextMenu', items: [{ kind: 'separator' }] },
    { type: 'Select', options: ['a', { value: 2, label: 'Two' }], source: '{{ state.more }}' },
    { type: 'Progress', value: '{{ state.done }}', max: 0 },
    { type: 'Image', asset: 'cat.png', width: '50%', height: 120 },
  ])('may be %j', node => {
    expect(ComponentSchema.parse(node)).toEqual(node);
  });

  const media = (type: string) => `${type} requires \`src\` (URL) or \`asset\` (app-asset name)`;
  it.each<[node: unknown, path: string, message?: string]>([
    [{ type: 'Hologram' }, 'type'],
    [{ type: 'Divider', version: 0 }, 'version'],
    [{ type: 'Divider', version: 1.5 }, 'version'],
    [{ type: 'Divider', version: '2' }, 'version'],
    [{ type: '__unknown', originalType: 'Hologram', reason: 'age' }, 'reason'],
    [{ type: 'Icon', name: 'Check' }, 'name'],
    [{ type: 'Heading', content: 'Hello', level: '2' }, 'level'],
    [
      { type: 'Section', anchor: '1st', children: [] },
      'anchor',
      "anchor must start with a letter and contain only letters, digits, '-' or '_'",
    ],
    [{ type: 'Image', alt: 'A cat' }, '', media('Image')],
    [{ type: 'Video', src: '' }, '', media('Video')],
    [{ type: 'Audio' }, '', media('Audio')],
    [{ type: 'Embed' }, '', media('Embed')],
    [{ type: 'KeyListener', keys: { a: {} } }, 'keys.a', 'KeyBinding needs onKeyDown or onKeyUp'],
    [{ type: 'KeyListener', keys: { a: { onKeyUp: [{ type: 'dance' }] } } }, 'keys.a'],
    [{ type: 'Tick', intervalMs: 15, actions: [] }, 'intervalMs'],
    [{ type: 'SplitPane', children: [text] }, 'children'],
    [{ type: 'Stepper', steps: [] }, 'steps'],
    [{ type: 'Row', weights: [1, 0], children: [] }, 'weights.1'],
    [{ type: 'Toolbar', search: {} }, 'search.bindTo'],
    [{ type: 'Map', zoom: 20 }, 'zoom'],
    [{ type: 'Tabs', tabs: [{ label: 'A', children: [text, { type: 'Text' }] }] }, 'tabs.0.children.1.content'],
  ])('may not be %j', (node, path, message) => {
    const issues = ComponentSchema.safeParse(node).error?.issues ?? [];
    expect(issues.map(issue => issue.path.join('.'))).toEqual([path]);
    if (message) expect(issues[0]?.message).toBe(message);
  });
});
