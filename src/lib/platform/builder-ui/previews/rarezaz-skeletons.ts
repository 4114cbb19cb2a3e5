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

type Slots = { readonly children: Nodes } & Partial<Record<'toolbar' | 'sidebar' | 'inspector' | 'statusBar', Nodes>>;

const SOURCE_LIST_ICONS: readonly IconName[] = ['folder', 'inbox', 'star', 'list', 'grid', 'bell'];
const FIRST_ITEM = 'state.items.first';

const navLabels = (c: Content): string[] => (c.navItems?.length ? c.navItems : [listLabel(c)]);

const countText = (c: Content): string => joinParts(' · ', String(c.items.length), c.listTitle);

const statusBar = (content = '') => previewNode('StatusBar', {}, muted(content));

const summaryBar = (c: Content) => statusBar(c.subtitle || countText(c));

const toolbar = (title: string, ...actions: (string | undefined)[]) =>
  previewNode(
    'Toolbar',
    { title },
    actions.map(label => label && button(label, 'ghost')),
  );

const navToolbar = (c: Content) => toolbar(navLabels(c)[0] ?? c.title, c.primaryAction);

const sourceList = (entries: readonly { label: string; icon?: IconName; group?: string; count?: string }[]) =>
  previewNode('SourceList', {
    bindTo: 'nav',
    items: entries.map((entry, index) => ({ ...entry, value: `v${index}` })),
  });

const navEntries = (labels: readonly string[]) =>
  labels.map((label, index) => ({ label, icon: cycle(SOURCE_LIST_ICONS, index) }));

const sourceNav = (c: Content) => sourceList(navEntries(navLabels(c)));

const actionRow = (c: Content) => endRow(secondary(c), primary(c));

const editor = (rows: number) => previewNode('Textarea', { bindTo: 'body', rows });

const markdownList = (title: string, lines: readonly string[]) =>
  previewNode('Markdown', { content: `### ${title}\n\n${lines.map(line => `- ${line}`).join('\n')}` });

const splitPane = (sizes: number[], ...panes: Nodes[]) =>
  previewNode('SplitPane', { direction: 'horizontal', sizes }, panes);

const formFields = (c: Content): Nodes =>
  c.items.slice(0, 3).map(({ title, detail, tag }, index) =>
    previewNode('TextInput', {
      label: tag || title,
      placeholder: detail || c.inputPlaceholder || '',
      bindTo: `f${index}`,
    }),
  );

function recordsTable(c: Content): Nodes {
  const optional = (
    [
      ['tag', 110],
      ['detail', 260],
    ] as const
  )
    .filter(([field]) => c.items.some(item => item[field]))
    .map(([field, width]) => ({ field, label: ' ', width }));
  const columns = [{ field: 'title', label: listLabel(c) }, ...optional];
  return previewNode('Table', { source: ITEMS, density: 'compact', resizableColumns: true, columns });
}

const inspector = (title: string, target: string | undefined, label: string, ...children: Nodes[]) =>
  previewNode('Inspector', { title, target, sections: [{ label, children: flatten(children) }] });

const itemInspector = (c: Content) =>
  inspector(
    firstItem(c).title,
    FIRST_ITEM,
    c.formTitle || listLabel(c),
    previewNode('TextInput', { bindTo: 'draftTitle' }),
    previewNode('Textarea', { bindTo: 'draftDetail', rows: 4 }),
    actionRow(c),
  );

const library = (c: Content): Slots => ({
  toolbar: navToolbar(c),
  sidebar: sourceNav(c),
  children: recordsTable(c),
  inspector: itemInspector(c),
  statusBar: statusBar(countText(c)),
});

const conversation = (c: Content): Slots => ({
  toolbar: navToolbar(c),
  sidebar: sourceNav(c),
  children: previewNode('ChatPanel', {
    agent: 'assistant',
    placeholder: c.inputPlaceholder ?? '',
    suggestions: suggestions(c),
  }),
  statusBar: summaryBar(c),
});

const SKELETONS: Readonly<Record<`${string}.${string}`, (content: Content) => Slots>> = {
  'library.table': library,
  'library.editor': c => ({
    ...library(c),
    toolbar: toolbar(firstItem(c).title, c.primaryAction),
    sidebar: sourceList(c.items.map(({ title, tag }) => ({ label: title, ...(tag && { group: tag }) }))),
    children: editor(24),
  }),
  'library.grid': c => ({
    ...library(c),
    children: itemList(
      { columns: 4, gap: 'sm' },
      card({ ...BOUND_ITEM, image: '{{ this.cover }}', imageAspect: 'square' }),
    ),
  }),

  'document.single': c => ({
    toolbar: toolbar(c.title, c.secondaryAction, c.primaryAction),
    children: editor(30),
    statusBar: summaryBar(c),
  }),
  'document.split': c => ({
    toolbar: toolbar(c.title, c.primaryAction),
    children: splitPane(
      [1, 1],
      editor(30),
      markdownList(
        c.title,
        c.items.map(item => joinParts(' ', `**${item.title}**`, item.detail)),
      ),
    ),
    statusBar: summaryBar(c),
  }),

  'monitor.overview': c => ({
    toolbar: toolbar(c.title, c.primaryAction),
    children: [
      grid(
        4,
        'sm',
        c.stats?.length ? stats(c) : previewNode('Stat', { label: listLabel(c), value: String(c.items.length) }),
      ),
      grid(
        2,
        'sm',
        card({ title: c.stats?.[0]?.label ?? c.title }, chart('line')),
        card({ title: c.stats?.[1]?.label ?? listLabel(c) }, chart('bar')),
      ),
      recordsTable(c),
    ],
    statusBar: summaryBar(c),
  }),
  'monitor.views': c => ({
    toolbar: navToolbar(c),
    sidebar: sourceList(
      navEntries(navLabels(c)).map((entry, index) => ({
        ...entry,
        count: String(Math.max(1, c.items.length - index)),
      })),
    ),
    children: recordsTable(c),
    inspector: inspector(
      firstItem(c).title,
      FIRST_ITEM,
      listLabel(c),
      previewNode('KeyValue', { source: '{{ this }}', fields: ['title', 'tag', 'detail'].map(field => ({ field })) }),
    ),
    statusBar: summaryBar(c),
  }),

  'conversation.chat': conversation,
  'conversation.chat-inspector': c => ({
    ...conversation(c),
    inspector: inspector(listLabel(c), undefined, listLabel(c), itemList({ gap: 'sm' }, card(BOUND_ITEM))),
  }),

  'utility.list': c => ({
    children: [
      previewNode('Row', { gap: 'sm' }, [
        previewNode('TextInput', { placeholder: c.inputPlaceholder || c.title, bindTo: 'input' }),
        primary(c),
      ]),
      itemList({ gap: 'sm' }, card({}, previewNode('Checkbox', { label: BOUND_ITEM.title }))),
    ],
    statusBar: summaryBar(c),
  }),
  'utility.panel': c => ({
    children: [
      firstStat(c) ?? previewNode('Stat', { label: c.title, value: String(c.items.length), size: 'lg' }),
      progress(62),
      fitRow({ justify: 'center', gap: 'sm' }, secondary(c), primary(c)),
    ],
    statusBar: statusBar(c.subtitle),
  }),

  'transform.steps': c => ({
    toolbar: toolbar(c.title),
    sidebar: sourceList(navEntries(navLabels(c).map((label, index) => `${index + 1}  ${label}`))),
    children: [formFields(c), actionRow(c)],
    statusBar: statusBar(c.subtitle),
  }),
  'transform.form-result': c => ({
    toolbar: toolbar(c.title, c.secondaryAction),
    children: splitPane(
      [2, 3],
      column('sm', formFields(c), endRow(primary(c))),
      markdownList(listLabel(c), c.items.map(itemLine)),
    ),
    statusBar: summaryBar(c),
  }),
};

/** One `WindowShell`. */
export function buildRarezazArchetypeSkeleton(archetypeId: string, arrangementId: string, content: Content): Nodes {
  const { children, ...slots } = (SKELETONS[`${archetypeId}.${arrangementId}`] ?? library)(content);
  const lists = Object.fromEntries(Object.entries(slots).map(([slot, nodes]) => [slot, flatten(nodes)]));
  return previewNode('WindowShell', lists, children);
}
