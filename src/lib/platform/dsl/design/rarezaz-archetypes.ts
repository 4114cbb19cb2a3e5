/*
 * Holds the kinds of desktop app that can be designed, each with a window, a session mode,
 * guidance texts and at least one arrangement. The private table becomes a catalog once, at
 * import, in the order of the id list, and the lookups search that catalog. The window of a new
 * app is the archetype's window with the arrangement's changes laid over it. Design options are
 * cleaned in a separate step: look fields go, missing arrangements are filled in, and the notes
 * tell what happened. An unknown archetype id throws nothing; the lookups answer undefined.
 */
import { RAREZAZ_ARCHETYPE_IDS, type RarezazArchetypeId } from '../document/design-ids.ts';
import type { RarezazSessionMode, RarezazWindow } from '../document/rarezaz.ts';
import { lines } from './guidance.ts';

/**
 * One way to lay out an archetype. Its points come on top of those of the archetype, which hold
 * for every arrangement.
 */
export interface RarezazArrangement {
  /**
   * Looked up together with the id of the archetype, so it has to be unique only among the
   * arrangements of that archetype.
   */
  readonly id: string;
  /** Replaces fields of the archetype's window; a null removes one. */
  readonly window?: Readonly<RarezazWindow>;

  // Guidance for the Builder; the host never shows it.
  readonly summary: string;
  /**
   * Dashed points without a heading line, because the layout of the archetype already opens with
   * one.
   */
  readonly layout: string;
}

export interface RarezazArchetype {
  readonly id: RarezazArchetypeId;
  /**
   * The base for every arrangement. The merge is shallow: an arrangement that gives `initial` or
   * `min` replaces the whole size, so it has to name both `w` and `h`.
   */
  readonly window: Readonly<RarezazWindow>;
  /**
   * The document archetype, with one session for each document, uses `switcher`; conversation
   * lists its sessions with `sidebar`; the other four use `hidden`.
   */
  readonly sessions: RarezazSessionMode;
  /**
   * The tuple type demands at least one entry. normalizeRarezazDesignOptions relies on that when
   * it falls back to the first arrangement, so the order matters too: the first one should suit
   * most apps of the kind.
   */
  readonly arrangements: readonly [RarezazArrangement, ...RarezazArrangement[]];

  // Guidance for the Builder; the host never shows it.
  readonly summary: string;
  /**
   * Example words, English first and Chinese after the semicolon. They may overlap between
   * archetypes: "editor" stands under both document and conversation, so one word alone does not
   * settle the choice.
   */
  readonly signals: string;
  /** The name of a pattern that the Builder follows. */
  readonly pattern?: string;
  readonly layout: string;
}

/**
 * The Record type makes the compiler demand an entry for each archetype id, and Omit keeps the id
 * out of the entries, so that it is written only once, as the key. Within an entry, the order of
 * the arrangements is the order in which they are handed out to options that name none.
 */
const ARCHETYPES: Readonly<Record<RarezazArchetypeId, Omit<RarezazArchetype, 'id'>>> = {
  library: {
    window: { titleBar: 'inset', initial: { w: 1100, h: 720 }, min: { w: 820, h: 520 }, vibrancy: 'sidebar' },
    sessions: 'hidden',
    pattern: 'desktop-sidebar-app',
    summary: 'Keeps many items of one kind, sorted into groups, to find, read and edit them.',
    signals:
      'notes, contacts, bookmarks, recipes, photo library, reading list, wine cellar, music collection; 笔记/通讯录/书签/资料库/收藏/素材库',
    layout: lines(
      'library — groups on the left, items in the middle, details on the right (every arrangement):',
      '- One `WindowShell` fills the page: a `SourceList` as `sidebar`, a `Toolbar` with `search` as `toolbar`, an `Inspector` of the chosen item, a `StatusBar` with the count.',
      '- Bind the group and the chosen item to the state, so that the window opens where it was left.',
      '- Offer new, delete and find in the menu bar with their usual keys, and the actions of an item in a `ContextMenu`.',
    ),
    arrangements: [
      {
        id: 'table',
        summary: 'For items with several fields that people sort, compare and select',
        layout:
          '- A `Table` with `density: "compact"`, `resizableColumns`, `selection` and `defaultSort`; a click on a row fills the inspector, which edits the fields in place.',
      },
      {
        id: 'editor',
        summary: 'For texts: the list of titles in the sidebar, the open one beside it',
        layout:
          '- The `SourceList` lists the items themselves, grouped by folder or tag; the middle is one tall `Textarea` or `RichTextEditor` that saves while people write.',
      },
      {
        id: 'grid',
        summary: 'For pictures and other items that are told apart by how they look',
        layout:
          '- A `List` with `columns: 4` and `gap: "sm"` of `Card` nodes with square covers and a title; a click fills the inspector, dropped files add new items through a `DropZone`.',
      },
    ],
  },
  document: {
    window: { titleBar: 'inset', initial: { w: 960, h: 680 }, min: { w: 640, h: 420 } },
    sessions: 'switcher',
    pattern: 'desktop-document-tool',
    summary: 'Opens one document at a time to write or edit it, and saves it as a file.',
    signals:
      'editor, markdown, text file, JSON viewer, invoice writer, letter, score sheet, diagram, drawing; 编辑器/写作/文档/表格编辑/信件/画板',
    layout: lines(
      'document — the document is the window, one session for each (every arrangement):',
      '- A `WindowShell` without a sidebar: a `Toolbar` with the name of the document and at most three ghost buttons, the content, a `StatusBar` with words or size.',
      '- Open and save through the file operations with the paths that people pick, and put both into the menu bar with `CmdOrCtrl+O` and `CmdOrCtrl+S`.',
      '- Keep unsaved text in the session state: closing the window must not lose a word.',
    ),
    arrangements: [
      {
        id: 'single',
        summary: 'One editor from edge to edge, for writing without distraction',
        layout:
          '- One `Textarea` with enough `rows` to fill the window, or a `RichTextEditor`, bound to the state; nothing else stands between the toolbar and the status bar.',
      },
      {
        id: 'split',
        summary: 'Source on the left, its preview on the right, always in step',
        layout:
          '- A `SplitPane` with `sizes: [1, 1]`: the `Textarea` with the source, beside it a `Markdown`, a `Canvas` or a `Table` that is computed from the same text while people type.',
      },
    ],
  },
  monitor: {
    window: { titleBar: 'inset', initial: { w: 1200, h: 760 }, min: { w: 900, h: 560 }, vibrancy: 'sidebar' },
    sessions: 'hidden',
    pattern: 'desktop-dashboard',
    summary: 'Stays open all day and shows how something is doing, with its latest changes.',
    signals:
      'monitor, dashboard, server status, stocks, sales today, sensor values, build status, queue watch; 监控/看板/行情/服务器状态/实时数据/告警',
    layout: lines(
      'monitor — the state of things readable from two metres away (every arrangement):',
      '- Refresh with a `Tick` and say in the `StatusBar` when the figures were last fetched.',
      '- Colour only what needs attention: a `Badge` of `variant: "destructive"` loses its force on a screen full of green ones.',
      '- Put the number of open problems on the dock badge, and send a notification when one appears.',
    ),
    arrangements: [
      {
        id: 'overview',
        window: { vibrancy: null },
        summary: 'Everything on one screen: figures, two charts and the latest entries',
        layout:
          '- No sidebar: a `Grid` with four columns of `Stat` nodes, a `Grid` with two `Card` nodes of charts, then a compact `Table` of the latest entries with `rowTone`.',
      },
      {
        id: 'views',
        summary: 'Several views in the sidebar, with the details of one entry beside them',
        layout:
          '- A `SourceList` with the count of each view, the entries of the chosen one as a compact `Table`, and an `Inspector` with all fields of the chosen entry as `KeyValue`.',
      },
    ],
  },
  conversation: {
    window: { titleBar: 'inset', initial: { w: 1000, h: 720 }, min: { w: 720, h: 480 }, vibrancy: 'sidebar' },
    sessions: 'sidebar',
    summary: 'An AI agent to talk to, with every conversation kept and easy to find again.',
    signals:
      'assistant, chat with documents, research agent, writing partner, tutor, interview coach, editor; 助手/对话/问答/研究助理/写作搭档/翻译',
    layout: lines(
      'conversation — one session for each conversation, listed in the sidebar (every arrangement):',
      '- The host draws the list of sessions; leave the `sidebar` slot to it unless the app has groups of its own.',
      '- The `ChatPanel` fills the middle, with three `suggestions` that are whole questions.',
      '- Let people drop files into the window when the agent can read them, and give the session a title hint.',
    ),
    arrangements: [
      {
        id: 'chat',
        summary: 'Nothing but the conversation, as wide as it reads well',
        layout:
          '- The `ChatPanel` alone below a `Toolbar` with the one action that fits the agent, such as a new conversation or the export of this one.',
      },
      {
        id: 'chat-inspector',
        summary: 'The conversation with what the agent found or made beside it',
        layout:
          '- An `Inspector` beside the `ChatPanel` with a `List` of the results; the agent writes them into the state through its bindings, and a click opens one of them.',
      },
    ],
  },
  utility: {
    window: { titleBar: 'native', initial: { w: 380, h: 520 }, resizable: false },
    sessions: 'hidden',
    pattern: 'desktop-menubar-utility',
    summary: 'One small job in a small window, opened from the tray and closed again.',
    signals:
      'timer, stopwatch, clipboard history, quick notes, todo, unit converter, colour picker, water reminder; 计时器/剪贴板/待办/小工具/换算/提醒',
    layout: lines(
      'utility — opened, used and closed within ten seconds (every arrangement):',
      '- A `WindowShell` with only its content and a `StatusBar`; no toolbar, no sidebar, nothing that needs scrolling at first sight.',
      '- Declare a tray icon that shows and hides the window, and a global shortcut for people who use it every hour.',
      '- The first field has the focus, Enter does the job, Escape hides the window.',
    ),
    arrangements: [
      {
        id: 'list',
        summary: 'A field on top, what was entered below it, newest first',
        layout:
          '- A `Row` with a `TextInput` and a small `Button`, then a `List` with `gap: "sm"` whose entries are done, copied or removed with one click.',
      },
      {
        id: 'panel',
        summary: 'One large value with its controls, like an instrument on a desk',
        layout:
          '- A `Stat` with `size: "lg"`, a `Progress`, then a centred `Row` with `fit: "content"` and two buttons. Show the value in the tray menu as well.',
      },
    ],
  },
  transform: {
    window: { titleBar: 'inset', initial: { w: 1000, h: 680 }, min: { w: 760, h: 480 } },
    sessions: 'hidden',
    summary: 'Turns what one puts in, files or a few facts, into a finished result.',
    signals:
      'converter, generator, resize images, rename files, merge tables, summarise texts, make a plan; 转换/生成/批量处理/合并/压缩/总结/改名',
    layout: lines(
      'transform — what goes in, one button, what comes out (every arrangement):',
      '- Take files through a `DropZone` as well as through a dialog, and name what was taken.',
      '- Never overwrite an original: write beside it or ask where to, then offer to show the result in its folder.',
      '- Show progress for everything that takes longer than a second, and keep the settings for next time.',
    ),
    arrangements: [
      {
        id: 'form-result',
        summary: 'Settings on the left, the result on the right as soon as it is there',
        layout:
          '- A `SplitPane` with `sizes: [2, 3]`: the fields with the primary `Button` at their end, beside them the result as `Markdown`, an `Image` or a `Table`, with a way to save it.',
      },
      {
        id: 'steps',
        window: { vibrancy: 'sidebar' },
        summary: 'Numbered steps in the sidebar for results that need a few decisions',
        layout:
          '- A `SourceList` with the steps, the fields of the current one in the middle and the buttons back and next below them; the last step shows the result and saves it.',
      },
    ],
  },
};

/**
 * Takes its order from the id list, not from the table above. The spread is shallow, so windows
 * and arrangements are the same objects as in the table; callers must treat them as read-only.
 */
export const RAREZAZ_ARCHETYPE_CATALOG: readonly RarezazArchetype[] = RAREZAZ_ARCHETYPE_IDS.map(id => ({
  id,
  ...ARCHETYPES[id],
}));

/**
 * Accepts undefined and any string, so callers can pass an id that has not been checked yet.
 */
export function getRarezazArchetype(id: string | undefined): RarezazArchetype | undefined {
  // Comparing ids in the catalog, instead of indexing the table with the string, keeps names that
  // every object inherits, such as "constructor", from counting as archetypes.
  return RAREZAZ_ARCHETYPE_CATALOG.find(archetype => archetype.id === id);
}

/**
 * Narrows a plain string to the id type. It asks the same catalog as the lookup, so the two cannot
 * disagree on which ids exist.
 */
export function isRarezazArchetypeId(id: string | undefined): id is RarezazArchetypeId {
  return getRarezazArchetype(id) !== undefined;
}

/**
 * Needs both ids, since an arrangement is known only within its archetype: "grid" is found under
 * library, but gives undefined under monitor.
 */
export function getRarezazArrangement(
  archetypeId: string | undefined,
  arrangementId: string | undefined,
): RarezazArrangement | undefined {
  // An unknown archetype ends the chain here with undefined, before any arrangement is searched.
  return getRarezazArchetype(archetypeId)?.arrangements.find(({ id }) => id === arrangementId);
}

/** The window of a new app of this kind. */
export function rarezazWindowDefaults(
  archetypeId: string | undefined,
  arrangementId?: string | undefined,
): RarezazWindow | undefined {
  // Only an unknown archetype makes the result undefined. A missing or unknown arrangement still
  // gives the archetype's own window, because spreading undefined adds no fields.
  const archetype = getRarezazArchetype(archetypeId);
  if (!archetype) return undefined;
  // The arrangement is spread last, so its fields win. Vibrancy is taken out of the merged result
  // because an arrangement can set it to null to switch off what the archetype asks for. For
  // monitor with "overview", null replaces "sidebar"; for transform with "steps", "sidebar" is
  // added to a window that had none.
  const { vibrancy, ...window } = {
    ...archetype.window,
    ...getRarezazArrangement(archetypeId, arrangementId)?.window,
  };
  // Without a vibrancy the key itself is missing, neither null nor undefined, so the null of an
  // arrangement never reaches the caller. The object is new, but its sizes are still those of the
  // table.
  return vibrancy ? { ...window, vibrancy } : window;
}

/** The fields of a design option that describe the look of a web app. */
export const RAREZAZ_OPTION_LOOK_FIELDS = [
  'design',
  'palette',
  'fontId',
  'displayFontId',
  'nav',
  'main',
  'density',
] as const;

/**
 * The values are unknown, so the code below only tests whether they are there, copies them or puts
 * them into a note.
 */
type OptionRecord = Readonly<Record<string, unknown>>;

/**
 * Strips web-only look fields from a desktop app's design options, and gives each option without an arrangement an
 * unused one. The notes describe the changes.
 */
export function normalizeRarezazDesignOptions(
  archetype: RarezazArchetype,
  options: readonly OptionRecord[],
): { options: OptionRecord[]; notes: string[] } {
  // Filled while the options are mapped: in the order of the options, and for one option the
  // dropped fields before the assigned arrangement.
  const notes: string[] = [];
  // Collected from all options before the first is changed, so that an option without an
  // arrangement does not get one that a later option names. For library, an option without one
  // followed by an option with "table" gets "editor".
  const taken = new Set(options.map(option => option.arrangement));
  const cleaned = options.map(option => {
    // Fields are deleted and set on a shallow copy, so the caller's options stay as they were.
    const copy: Record<string, unknown> = { ...option };
    // A field that holds null or an empty string counts as given and is dropped with a note; one
    // that holds undefined is passed over. The names in the note follow the order of the field
    // list, not that of the option.
    const dropped = RAREZAZ_OPTION_LOOK_FIELDS.filter(field => copy[field] !== undefined);
    for (const field of dropped) delete copy[field];
    if (dropped.length > 0) {
      notes.push(
        `option ${option.id}: dropped ${dropped.join(', ')} — a desktop app's look is native; options differ in arrangement + accent.`,
      );
    }
    // An empty string or null counts as missing, like undefined. An arrangement that is given
    // stays as it is, even when two options name the same one.
    if (!copy.arrangement) {
      // The first free arrangement in the order of the archetype. Once all are taken, the first
      // one is used again: four library options without an arrangement get "table", "editor",
      // "grid" and "table".
      const { id } = archetype.arrangements.find(({ id }) => !taken.has(id)) ?? archetype.arrangements[0];
      // Marks the arrangement as used for the options that follow; without this, they would all
      // get the same one.
      taken.add(id);
      copy.arrangement = id;
      notes.push(`option ${option.id}: no arrangement given — assigned "${id}" (${archetype.id}).`);
    }
    return copy;
  });
  // The options keep their number and order, so a caller can match them with the input by
  // position.
  return { options: cleaned, notes };
}
