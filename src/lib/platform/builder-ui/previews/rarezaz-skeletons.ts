// The window of each desktop archetype and arrangement, filled with a proposal's sample content.
import type { IconName } from '#platform/dsl/components/props.ts';
import {
  BOUND_ITEM,
  firstStat,
  ITEMS,
  itemList,
  primary,
  secondary,
  stats,
  suggestions,
} from './blocks/content-blocks.ts';
import {
  button,
  card,
  chart,
  column,
  endRow,
  fitRow,
  flatten,
  grid,
  muted,
  type Nodes,
  previewNode,
  progress,
} from './blocks/nodes.ts';
import { type Content, cycle, firstItem, itemLine, joinParts, listLabel } from './blocks/sample-data.ts';

/**
 * `children` is the window's main area. The other slots are optional and end up as props of the
 * `WindowShell`.
 */
type Slots = { readonly children: Nodes } & Partial<Record<'toolbar' | 'sidebar' | 'inspector' | 'statusBar', Nodes>>;

const SOURCE_LIST_ICONS: readonly IconName[] = ['folder', 'inbox', 'star', 'list', 'grid', 'bell'];
const FIRST_ITEM = 'state.items.first';

/**
 * Never empty: a missing or empty `navItems` gives one label, that of the list, so a sidebar built
 * from it has at least one entry.
 */
const navLabels = (content: Content): string[] => (content.navItems?.length ? content.navItems : [listLabel(content)]);

/**
 * Four items under the title "Tasks" give "4 · Tasks"; without a title the separator goes too and
 * only the number is left.
 */
const countText = (content: Content): string => joinParts(' · ', String(content.items.length), content.listTitle);

const statusBar = (content = '') => previewNode('StatusBar', {}, muted(content));

const summaryBar = (content: Content) => statusBar(content.subtitle || countText(content));

/**
 * Actions may be undefined, as content need not have them; such an entry stays falsy instead of
 * becoming a button without a label.
 */
const toolbar = (title: string, ...actions: (string | undefined)[]) =>
  previewNode(
    'Toolbar',
    { title },
    actions.map(label => label && button(label, 'ghost')),
  );

const navToolbar = (content: Content) => toolbar(navLabels(content)[0] ?? content.title, content.primaryAction);

/**
 * Values follow position: "v0", "v1" and so on. The preview's state starts `nav` at "v0", which
 * matches the first entry. `value` comes after the spread so that an entry can't replace it.
 */
const sourceList = (entries: readonly { label: string; icon?: IconName; group?: string; count?: string }[]) =>
  previewNode('SourceList', {
    bindTo: 'nav',
    items: entries.map((entry, index) => ({ ...entry, value: `v${index}` })),
  });

/**
 * Icons repeat after six entries, so the seventh is a folder again.
 */
const navEntries = (labels: readonly string[]) =>
  labels.map((label, index) => ({ label, icon: cycle(SOURCE_LIST_ICONS, index) }));

const sourceNav = (content: Content) => sourceList(navEntries(navLabels(content)));

const actionRow = (content: Content) => endRow(secondary(content), primary(content));

/**
 * Bound to the `body` text in the state, which the spec builder assembles from the title, subtitle
 * and item lines.
 */
const editor = (rows: number) => previewNode('Textarea', { bindTo: 'body', rows });

/**
 * Lines go in as Markdown, without escaping; the split document relies on this for its bold item
 * titles.
 */
const markdownList = (title: string, lines: readonly string[]) =>
  previewNode('Markdown', { content: `### ${title}\n\n${lines.map(line => `- ${line}`).join('\n')}` });

const splitPane = (sizes: number[], ...panes: Nodes[]) =>
  previewNode('SplitPane', { direction: 'horizontal', sizes }, panes);

/**
 * At most three fields, bound to `f0`, `f1` and `f2`. An item's tag is the label where it has one,
 * else its title, and the detail serves as the placeholder.
 */
const formFields = (content: Content): Nodes =>
  content.items.slice(0, 3).map(({ title, detail, tag }, index) =>
    previewNode('TextInput', {
      label: tag || title,
      placeholder: detail || content.inputPlaceholder || '',
      bindTo: `f${index}`,
    }),
  );

/**
 * The title column is always there. Tag and detail get a column only if at least one item has a
 * value for it, so content without tags shows no blank column.
 */
function recordsTable(content: Content): Nodes {
  const optional = (
    [
      ['tag', 110],
      ['detail', 260],
    ] as const
  )
    .filter(([field]) => content.items.some(item => item[field]))
    .map(([field, width]) => ({ field, label: ' ', width }));
  const columns = [{ field: 'title', label: listLabel(content) }, ...optional];
  return previewNode('Table', { source: ITEMS, density: 'compact', resizableColumns: true, columns });
}

/**
 * Section content travels inside a prop instead of the children argument of `previewNode`, so
 * nested lists are flattened here.
 */
const inspector = (title: string, target: string | undefined, label: string, ...children: Nodes[]) =>
  previewNode('Inspector', { title, target, sections: [{ label, children: flatten(children) }] });

/**
 * Everything here concerns the first item: the heading comes straight from the content, while the
 * two fields show `draftTitle` and `draftDetail`, which the spec builder fills from `firstItem`.
 */
const itemInspector = (content: Content) =>
  inspector(
    firstItem(content).title,
    FIRST_ITEM,
    content.formTitle || listLabel(content),
    previewNode('TextInput', { bindTo: 'draftTitle' }),
    previewNode('Textarea', { bindTo: 'draftDetail', rows: 4 }),
    actionRow(content),
  );

/**
 * Besides serving its own arrangement, this is the base that the editor and grid variants spread
 * and override, and the fallback for an unknown key. A change here reaches them all.
 */
const library = (content: Content): Slots => ({
  toolbar: navToolbar(content),
  sidebar: sourceNav(content),
  children: recordsTable(content),
  inspector: itemInspector(content),
  statusBar: statusBar(countText(content)),
});

const conversation = (content: Content): Slots => ({
  toolbar: navToolbar(content),
  sidebar: sourceNav(content),
  children: previewNode('ChatPanel', {
    agent: 'assistant',
    placeholder: content.inputPlaceholder ?? '',
    suggestions: suggestions(content),
  }),
  statusBar: summaryBar(content),
});

/**
 * Keys join archetype and arrangement ids with a dot. The type accepts any such string, so the
 * compiler doesn't notice a misspelt key: the lookup misses and `library` is shown. In variants
 * the spread has to come first, or it would undo the overrides. The counts in "monitor.views" fall
 * by one per entry and stop at 1, so three items and five entries give 3, 2, 1, 1, 1.
 */
const SKELETONS: Readonly<Record<`${string}.${string}`, (content: Content) => Slots>> = {
  'library.table': library,
  'library.editor': content => ({
    ...library(content),
    toolbar: toolbar(firstItem(content).title, content.primaryAction),
    sidebar: sourceList(content.items.map(({ title, tag }) => ({ label: title, ...(tag && { group: tag }) }))),
    children: editor(24),
  }),
  'library.grid': content => ({
    ...library(content),
    children: itemList(
      { columns: 4, gap: 'sm' },
      card({ ...BOUND_ITEM, image: '{{ this.cover }}', imageAspect: 'square' }),
    ),
  }),

  'document.single': content => ({
    toolbar: toolbar(content.title, content.secondaryAction, content.primaryAction),
    children: editor(30),
    statusBar: summaryBar(content),
  }),
  'document.split': content => ({
    toolbar: toolbar(content.title, content.primaryAction),
    children: splitPane(
      [1, 1],
      editor(30),
      markdownList(
        content.title,
        content.items.map(item => joinParts(' ', `**${item.title}**`, item.detail)),
      ),
    ),
    statusBar: summaryBar(content),
  }),

  'monitor.overview': content => ({
    toolbar: toolbar(content.title, content.primaryAction),
    children: [
      grid(
        4,
        'sm',
        content.stats?.length
          ? stats(content)
          : previewNode('Stat', { label: listLabel(content), value: String(content.items.length) }),
      ),
      grid(
        2,
        'sm',
        card({ title: content.stats?.[0]?.label ?? content.title }, chart('line')),
        card({ title: content.stats?.[1]?.label ?? listLabel(content) }, chart('bar')),
      ),
      recordsTable(content),
    ],
    statusBar: summaryBar(content),
  }),
  'monitor.views': content => ({
    toolbar: navToolbar(content),
    sidebar: sourceList(
      navEntries(navLabels(content)).map((entry, index) => ({
        ...entry,
        count: String(Math.max(1, content.items.length - index)),
      })),
    ),
    children: recordsTable(content),
    inspector: inspector(
      firstItem(content).title,
      FIRST_ITEM,
      listLabel(content),
      previewNode('KeyValue', { source: '{{ this }}', fields: ['title', 'tag', 'detail'].map(field => ({ field })) }),
    ),
    statusBar: summaryBar(content),
  }),

  'conversation.chat': conversation,
  'conversation.chat-inspector': content => ({
    ...conversation(content),
    inspector: inspector(listLabel(content), undefined, listLabel(content), itemList({ gap: 'sm' }, card(BOUND_ITEM))),
  }),

  'utility.list': content => ({
    children: [
      previewNode('Row', { gap: 'sm' }, [
        previewNode('TextInput', { placeholder: content.inputPlaceholder || content.title, bindTo: 'input' }),
        primary(content),
      ]),
      itemList({ gap: 'sm' }, card({}, previewNode('Checkbox', { label: BOUND_ITEM.title }))),
    ],
    statusBar: summaryBar(content),
  }),
  'utility.panel': content => ({
    children: [
      firstStat(content) ??
        previewNode('Stat', { label: content.title, value: String(content.items.length), size: 'lg' }),
      progress(62),
      fitRow({ justify: 'center', gap: 'sm' }, secondary(content), primary(content)),
    ],
    statusBar: statusBar(content.subtitle),
  }),

  'transform.steps': content => ({
    toolbar: toolbar(content.title),
    sidebar: sourceList(navEntries(navLabels(content).map((label, index) => `${index + 1}  ${label}`))),
    children: [formFields(content), actionRow(content)],
    statusBar: statusBar(content.subtitle),
  }),
  'transform.form-result': content => ({
    toolbar: toolbar(content.title, content.secondaryAction),
    children: splitPane(
      [2, 3],
      column('sm', formFields(content), endRow(primary(content))),
      markdownList(listLabel(content), content.items.map(itemLine)),
    ),
    statusBar: summaryBar(content),
  }),
};

/** One `WindowShell`. */
export function buildRarezazArchetypeSkeleton(archetypeId: string, arrangementId: string, content: Content): Nodes {
  // `children` is split off because it is passed on as child nodes, while the remaining slots
  // become props.
  const { children, ...slots } = (SKELETONS[`${archetypeId}.${arrangementId}`] ?? library)(content);
  // Slots that a skeleton leaves out get no key, so "utility.list" yields `statusBar` alone.
  const lists = Object.fromEntries(Object.entries(slots).map(([slot, nodes]) => [slot, flatten(nodes)]));
  return previewNode('WindowShell', lists, children);
}
