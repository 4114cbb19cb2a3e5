/*
 * Checks the hints that tell an app's author what is probably wrong in a document. Each hint
 * starts with the path of the field and, where something similar exists, suggests it. Raw
 * documents are used to find fields that validation would drop; the large table parses its
 * document first and looks at mistakes that pass validation, such as misspelled names, paths that
 * lose a value and missing permissions. The expected lists are complete, so a superfluous hint
 * fails a test just as a missing one does.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { REPAIR_DESK } from '#test/documents/repair-desk.ts';
import { AppSpecSchema } from '../document/app-spec.ts';
import { authorHints } from './author-hints.ts';

test('names every field that validation drops, and what it may have meant', () => {
  // Covers the places where a field can be misspelled: a node, a nested child, an option of a list
  // and an action. "bindto" and "lable" resemble a real field and get a suggestion; "color" and
  // "to" resemble none, so the hint lists the fields that exist there. The plain string "a" among
  // the options is valid and gives no hint.
  const children = [
    { type: 'TextInput', bindto: 'name' },
    { type: 'Card', children: [{ type: 'Text', content: { en: 'Hi' }, color: 'red' }] },
    { type: 'Select', options: ['a', { value: 1, label: 'x', lable: 'y' }] },
    { type: 'Button', label: 'Add', onClick: [{ type: 'state.set', target: 'a', value: 1, to: 'b' }] },
  ];
  // Here the field is known and only its value isn't, which needs a different wording. The valid
  // preset beside it must stay unmentioned.
  const meta = { id: 'a', name: 'A', theme: { preset: 'ocean', density: 'huge' } };
  const document = { version: '0.1', meta, pages: { home: { type: 'Page', children } } };
  // The fields that the hint for a Text node lists before its own. Actions don't have them: the
  // list for `state.set` is just type, target, value.
  const node = 'type, id, showIf, version';
  // The document is passed unparsed, as parsing would already have removed the fields in question.
  // The order of the hints follows the document: meta first, then the children by index.
  expect(authorHints(document)).toEqual([
    'meta.theme.density is ignored: this value is unknown',
    'pages.home.children.0.bindto is ignored: did you mean "bindTo"?',
    `pages.home.children.1.children.0.color is ignored: the fields here are ${node}, content, variant, size`,
    'pages.home.children.2.options.1.lable is ignored: did you mean "label"?',
    'pages.home.children.3.onClick.0.to is ignored: the fields here are type, target, value',
  ]);
});

// Guards against false alarms on a full document. The second argument lists the app's files,
// against which references to images and assets are checked.
test('finds nothing in a complete document', () => {
  expect(authorHints(REPAIR_DESK, ['bicycle.png'])).toEqual([]);
});

// The first element holds the fields of one node, the rest are all the hints expected for it, in
// order; a row with no hints must produce none. Such rows matter as much as the others:
// `state.guests.count` is fine once an action sets "guests.first", while `state.guests` that
// nothing sets is reported. Likewise "item" is taken for a misspelled "items", but an insert into
// "log" passes. In "state.a &&" the unexpected token is '' because the tokenizer's closing EOF
// token has an empty value.
test.each<[node: Record<string, unknown>, ...hints: unknown[]]>([
  [{ type: 'TextInput', bindTo: 'state.name' }, 'bindTo: "state.name" loses the value: did you mean "name"?'],
  [
    { onClick: [{ type: 'state.set', target: 'state.a.b', value: 1 }] },
    'onClick.0.target: "state.a.b" loses the value: did you mean "a.b"?',
  ],
  [
    { onClick: [{ type: 'operation.call', operation: 'platform.db.inset', writeTo: 'rows' }] },
    'onClick.0.operation: "platform.db.inset" is unknown: did you mean "platform.db.insert"?',
    'onClick.0.writeTo: "rows" loses the value: did you mean "state.rows"?',
  ],
  [
    { onClick: [{ type: 'operation.call', operation: 'finsh' }] },
    'onClick.0.operation: "finsh" is unknown: did you mean "finish"?',
  ],
  [{ onClick: [{ type: 'navigate', to: 'hoem' }] }, 'onClick.0.to: "hoem" leads nowhere: did you mean "home"?'],
  [{ label: '{{ colection.items.count }}' }, 'label: "colection" is unknown: did you mean "collection"?'],
  [{ label: { en: '{{ collection.itms.count }}' } }, 'label.en: "itms" is unknown: did you mean "items"?'],
  [{ showIf: 'state.totl > 0' }, 'showIf: nothing sets "state.totl": did you mean "total"?'],
  [
    { showIf: 'state.guests' },
    'showIf: nothing sets "state.guests": an input with this `bindTo`, or an action, should',
  ],
  [{ label: '{{ state.guests.count }}', onClick: [{ type: 'state.set', target: 'guests.first', value: 'Ann' }] }],
  [{ label: '{{ items.count }}' }, 'label: "items" is unknown: did you mean "collection.items"?'],
  [{ showIf: 'state.a === 1' }, 'showIf: "state.a === 1" is no expression: write == for ==='],
  [{ showIf: 'state.a?.b' }, 'showIf: "state.a?.b" is no expression: write . for ?.'],
  [
    { label: '{{ collection.items.filter(i => i.a) }}' },
    'label: "collection.items.filter(i => i.a)" is no expression: write filter(this.done) for filter(item => item.done)',
  ],
  [{ showIf: 'state.a &&' }, `showIf: "state.a &&" is no expression: Unexpected token ''`],
  [{ label: '{{ query.late }}' }, 'label: "late" is unknown: known here: none'],
  [{ label: 'A {{ state.a }} {{ state.total | curency }}' }, 'label: "curency" is unknown: did you mean "currency"?'],
  [{ label: '{{ row.text }}' }, expect.stringContaining('"row" is unknown: known here: state, ')],
  [{ label: '{{ price }}' }, 'label: "price" is unknown: did you mean "this.price"?'],
  [{ disabled: '!state.name.trimm()' }, 'disabled: "trimm" is unknown: did you mean "trim"?'],
  [
    { showIf: 'state.a ? 1 : state.b ? 2 : 3' },
    'showIf: "state.a ? 1 : state.b ? 2 : 3" is no expression: a conditional inside another one needs brackets: a ? b : (c ? d : e)',
  ],
  [
    { type: 'Table', source: 'collection.items' },
    'source: "collection.items" yields no data: did you mean "{{ collection.items }}"?',
  ],
  [
    { onClick: [{ type: 'operation.call', operation: 'finish', params: { rows: [{ a: '{{ sate.a }}' }] } }] },
    'onClick.0.params.rows.0.a: "sate" is unknown: did you mean "state"?',
  ],
  [
    {
      onClick: [{ type: 'operation.call', operation: 'platform.db.insert', params: { collection: 'item', rows: [] } }],
    },
    'onClick.0.params.collection: "item" is unknown: did you mean "items"?',
  ],
  [
    { type: 'TextInput', bindTo: '{{ state.name }}' },
    'bindTo: "{{ state.name }}" loses the value: did you mean "name"?',
  ],
  [
    { type: 'TextInput', bindTo: 'amounts.{{ this._id }}' },
    'bindTo: a path has no {{ }}, so "amounts.{{ this._id }}" is always the same place: to edit one of several rows, copy it to a place such as "row", and save it with platform.db.update',
  ],
  [{ type: 'Checkbox', bindTo: 'this.done' }, expect.stringContaining('"this.done" is always the same place')],
  [
    {
      onClick: [
        { type: 'state.set', target: '{{ this.name }}', value: 1 },
        { type: 'assign', target: '{{ state.b.c }}', value: 1 },
        { type: 'operation.call', operation: 'finish', writeTo: '{{ b }}' },
      ],
    },
    expect.stringMatching(/^onClick\.0\.target: a path has no \{\{ \}\}/),
    'onClick.1.target: "{{ state.b.c }}" loses the value: did you mean "b.c"?',
    'onClick.2.writeTo: "{{ b }}" loses the value: did you mean "state.b"?',
  ],
  [{ label: '{{ collection.items.cuont }}' }, 'label: "cuont" is unknown: did you mean "count"?'],
  [
    { label: '{{ collection.items.filter(this.price > 1).price }}' },
    `label: each row has its own "price": map('price') lists them`,
  ],
  [{ type: 'ChatPanel', agent: 'helpr' }, 'agent: "helpr" is unknown: did you mean "helper"?'],
  [{ type: 'Image', asset: 'Logo.png' }, expect.stringMatching(/^asset: .* has no file "Logo\.png"$/)],
  [{ type: 'Card', image: 'rose.jpg', children: [] }, expect.stringMatching(/^image: .* has no file "rose\.jpg"$/)],
  [{ type: 'Link', to: 'asset:menu.pdf?filename=Menu.pdf' }, expect.stringMatching(/^to: .* has no file "menu\.pdf"$/)],
  [
    { onClick: [{ type: 'operation.call', operation: 'platform.rarezaz.pick', params: { kind: 'save' } }] },
    'onClick.0.operation: "platform.rarezaz.pick" needs meta.rarezaz.permissions.fs.read (e.g. ["picked"])',
  ],
  [
    {
      type: 'Column',
      children: [
        'sum(this.price * this.qty)',
        'sum(this.price)',
        'avg()',
        "filter('done', true)",
        'filter({done: true})',
        'count(this.done)',
      ].map(call => ({ type: 'Text', content: `{{ collection.items.${call} }}` })),
    },
    ...['"sum" needs', '"sum" needs', '"avg" needs', '"filter" needs', '"filter" needs', '"count" ignores'].map(text =>
      expect.stringContaining(text),
    ),
  ],
  [
    { type: 'List', source: '{{ range(1, 5) }}', children: [] },
    'source: "range" ignores 1 of the values in its brackets: range(5).map(this.value + 1) counts from 1 to 5',
  ],
  // All of these are right.
  [
    {
      type: 'Column',
      children: [
        ...['sum(this.field)', "sum('price_' + state.a.b)", "filter('price', '<', 3).length"].map(call => ({
          type: 'Text',
          content: `{{ collection.items.${call} }}`,
        })),
        ...['logo.png', '{{ this.photo }}', 'https://a.example/b.png', '/c.png', randomUUID()].map(image => ({
          type: 'Card',
          image,
          children: [],
        })),
        ...['home', 'asset:logo.png', '#top', 'tel:+431', '{{ this.url }}'].map(to => ({
          type: 'Link',
          label: '',
          to,
        })),
        { type: 'Image', asset: 'logo.png' },
      ],
    },
  ],
  [{ onClick: [{ type: 'operation.call', operation: 'platform.rarezaz.clipboard.write', params: { text: 'a' } }] }],
  [{ onClick: [{ type: 'operation.call', operation: 'platform.db.insert', params: { collection: 'log', rows: [] } }] }],
  [
    {
      label:
        "{{ collection.items.filter(this.a > now).map('b').first }} {{ $.x ?? runtime.timezone }} {{ Math.max(1, 2) | number }}",
    },
  ],
  [{ type: 'Map', markers: '[{"lat": 1, "lng": 2}]' }],
  [
    {
      onClick: ['home', '#top', '/x', 'https://a.example', 'mailto:a@b.example', 'asset:logo.png'].map(to => ({
        type: 'navigate',
        to,
      })),
    },
  ],
])('explains a mistake in %j', (node, ...hints) => {
  // The body is source text, as in a real document. The operation's name is what "finsh" in the
  // table is compared with.
  const finish = { description: 'Finish', body: "async (params, ctx) => ctx.db.query({ collection: 'items' })" };
  // The rows depend on the names declared here. The initial state has `a.b` and `total`, so "totl"
  // leads to "total"; the field `price` of `items` turns a bare "price" into "this.price";
  // `helper` and `home` are the targets of a misspelled agent and page. Only the clipboard
  // permission is granted, so writing to the clipboard passes and picking a file doesn't. The
  // template in the seed names nothing that exists and must give no hint, or every row would fail.
  const document = {
    version: '0.1',
    meta: { id: 'a', name: 'A', target: 'rarezaz', rarezaz: { permissions: { clipboard: true } } },
    agents: { helper: { mode: 'sub' } },
    session: { initialState: { a: { b: 1 }, total: 0 } },
    data: { collections: { items: { schema: { price: 'number' }, seed: [{ text: '{{ anything }}' }] } } },
    operations: { finish },
    pages: { home: { type: 'Page', children: [{ type: 'Button', label: 'A', ...node }] } },
  };
  // The row's fields are spread last, so its `type` replaces Button while the label "A" remains
  // unless the row sets its own. Parsing first lets validation drop that label from types without
  // one, which would otherwise be reported as an ignored field.
  const found = authorHints(AppSpecSchema.parse(document), ['logo.png']);
  // Removes the common prefix so that the rows can give paths relative to their node. toEqual also
  // accepts matchers such as stringContaining inside the list, which the rows use for long
  // messages.
  expect(found.map(hint => hint.replace('pages.home.children.0.', ''))).toEqual(hints);
});

// The table's document has the target set, so there a missing permission is what gets reported.
// Without a target the hint asks for that instead, and only once, though no permission is granted
// either. It also shows that the operations of queries are checked, not just those of actions.
test('the operations on the device are for desktop apps only', () => {
  const queries = { text: { operation: 'platform.rarezaz.clipboard.read' } };
  expect(authorHints({ version: '0.1', meta: { id: 'a', name: 'A' }, data: { queries }, pages: {} })).toEqual([
    'data.queries.text.operation: "platform.rarezaz.clipboard.read" needs meta.target: "rarezaz"',
  ]);
});
