/*
 * Describes a three-page reading tracker as plain data: the pages share one collection, books, and
 * pass values to each other through state. The shelf page filters the rows by state.shelf and
 * state.search, and a card's button puts its row in state.book before moving to the book page. The
 * inputs there write to state.book, and the collection changes when Save or Remove calls a
 * database operation. The add page gathers state.draft, inserts it as a row and then sets the
 * draft to null. Expressions inside double braces are strings here, so TypeScript checks none of
 * the names in them.
 */
import { template, text } from './in-languages.ts';

/**
 * One list serves two radio groups: the one bound to shelf picks which books are listed, and the
 * one bound to book.status moves a book. The values are what the status field stores, so they must
 * match the seed rows, the initial state.shelf, the 'next' given to a new book, the 'reading' test
 * on the card and the arguments of onShelf. Rows already stored keep their old status if a value
 * is renamed here, and no chip would then list them. The labels can change freely.
 */
const shelves = [
  { value: 'reading', label: text('Reading', '在读', '読書中') },
  { value: 'next', label: text('Up next', '想读', 'これから') },
  { value: 'done', label: text('Finished', '读完', '読了') },
];
/**
 * Returns the bare expression without braces, so that a caller can append a call before wrapping
 * it. For 'reading' the first Stat becomes {{ collection.books.filter('status', '==',
 * 'reading').count() }}, which is 2 for the seed rows, and 'done' gives 1. The shelf goes between
 * single quotes unescaped, so pass a plain value from shelves. The list on the shelf page can't
 * use this, because it compares with state.shelf, an expression that must stay unquoted.
 */
const onShelf = (shelf: string) => `collection.books.filter('status', '==', '${shelf}')`;

/**
 * The title is the one field that the add form insists on: its button stays disabled while
 * state.draft.title is empty. It also becomes the first part of words, the lower-case text that
 * the search looks through. The search term is lowercased too, so a row whose words held capitals
 * could be missed.
 */
const title = text('Title', '书名', 'タイトル');
/**
 * The author may be left out. The insert then falls back to an empty string both in the author
 * field and in words, so a lone title 'Kokoro' is stored with the words 'kokoro ', including the
 * joining space, and can still be found by its title.
 */
const author = text('Author', '作者', '著者');
/**
 * This is the length of the book, not the reader's position, which is the separate field page. An
 * omitted length is stored as 0, although the input itself starts at 1. The "Pages read" figure
 * sums page, so the seed rows give 312 + 96 + 0 + 0 + 176 = 584.
 */
const pages = text('Pages', '页数', 'ページ数');
/**
 * Shared by the add and book pages. It navigates and does nothing else, so edits held in
 * state.book are not written to the collection, and state.shelf still names the shelf that was
 * last chosen. Save, by contrast, sets state.shelf to the book's status first, so that the reader
 * lands where the book now stands.
 */
const back = {
  type: 'Button',
  label: text('Back', '返回', '戻る'),
  variant: 'ghost',
  onClick: [{ type: 'navigate', to: 'shelf' }],
};

/**
 * The row must be in state before the page changes, since the book page reads its heading and
 * inputs from state.book. The whole row is stored rather than its id: the page shows the title and
 * author, and both Save and Remove need _id to find the row. It only works inside the list, where
 * "this" is the current book. Save sends back status, page, rating and notes, so title, author,
 * pages and words keep their stored values.
 */
const openBook = [
  { type: 'state.set', target: 'book', value: '{{ this }}' },
  { type: 'navigate', to: 'book' },
];

/** Keeps the books of one reader: what to read next, how far one is, and what one thought of it. */
export const READING_LIST = {
  version: '0.1',
  meta: {
    id: 'reading-list',
    name: text('Reading list', '阅读清单', '読書リスト'),
    description: text(
      'What to read next, and what you thought of it',
      '接下来读什么，读后有何感想',
      '次に読む本と、読んだ感想',
    ),
    theme: { preset: 'rarezaz-native', accent: 270 },
    archetype: 'library',
    i18n: { mode: 'auto', defaultLocale: 'en', supportedLocales: ['en', 'zh-Hans', 'ja'] },
    target: 'rarezaz',
    rarezaz: { window: { titleBar: 'native', initial: { w: 1000, h: 760 }, min: { w: 420, h: 480 } } },
  },
  data: {
    collections: {
      books: {
        schema: {
          title: 'string',
          author: 'string',
          status: 'string',
          pages: 'number',
          page: 'number',
          rating: 'number',
          notes: 'string',
          words: 'string',
        },
        indexed: ['status'],
        seed: [
          {
            title: 'Middlemarch',
            author: 'George Eliot',
            status: 'reading',
            pages: 880,
            page: 312,
            notes: 'Dorothea deserves better.',
            words: 'middlemarch george eliot',
          },
          {
            title: 'The Left Hand of Darkness',
            author: 'Ursula K. Le Guin',
            status: 'reading',
            pages: 304,
            page: 96,
            words: 'the left hand of darkness ursula k. le guin',
          },
          {
            title: 'The Name of the Rose',
            author: 'Umberto Eco',
            status: 'next',
            pages: 536,
            page: 0,
            words: 'the name of the rose umberto eco',
          },
          {
            title: 'Kokoro',
            author: 'Natsume Sōseki',
            status: 'next',
            pages: 256,
            page: 0,
            words: 'kokoro natsume sōseki',
          },
          {
            title: 'Invisible Cities',
            author: 'Italo Calvino',
            status: 'done',
            pages: 176,
            page: 176,
            rating: 5,
            notes: 'Read it aloud, one city a night.',
            words: 'invisible cities italo calvino',
          },
        ],
      },
    },
  },
  session: { mode: 'single', initialState: { shelf: 'reading', search: '' } },
  pages: {
    shelf: {
      type: 'Page',
      children: [
        {
          type: 'Row',
          align: 'center',
          justify: 'between',
          fit: 'content',
          children: [
            { type: 'Heading', content: text('Reading list', '阅读清单', '読書リスト') },
            {
              type: 'Button',
              label: text('Add a book', '添加书籍', '本を追加'),
              onClick: [{ type: 'navigate', to: 'add' }],
            },
          ],
        },
        {
          type: 'Grid',
          columns: 3,
          children: [
            {
              type: 'Stat',
              label: text('Reading now', '正在读', '読書中'),
              value: `{{ ${onShelf('reading')}.count() }}`,
            },
            { type: 'Stat', label: text('Finished', '已读完', '読了'), value: `{{ ${onShelf('done')}.count() }}` },
            {
              type: 'Stat',
              label: text('Pages read', '已读页数', '読んだページ'),
              value: "{{ collection.books.sum('page') | number }}",
            },
          ],
        },
        {
          type: 'Row',
          align: 'center',
          weights: [2, 1],
          children: [
            { type: 'RadioGroup', variant: 'chips', bindTo: 'shelf', options: shelves },
            {
              type: 'TextInput',
              bindTo: 'search',
              icon: 'search',
              placeholder: text('Search this shelf', '在此书架中搜索', 'この棚を検索'),
            },
          ],
        },
        {
          type: 'List',
          source:
            "{{ collection.books.filter('status', '==', state.shelf).filter('words', 'contains', state.search.toLowerCase()) }}",
          columns: 3,
          emptyText: text('No books here.', '这里没有书。', 'ここに本はありません。'),
          children: [
            {
              type: 'Card',
              title: '{{ this.title }}',
              description: '{{ this.author }}',
              image: '{{ this.cover }}',
              imageAspect: 'banner',
              children: [
                {
                  type: 'Text',
                  showIf: "this.status == 'reading'",
                  variant: 'muted',
                  content: text(
                    'Page {{ this.page }} of {{ this.pages }}',
                    '第 {{ this.page }} 页，共 {{ this.pages }} 页',
                    '{{ this.pages }} ページ中 {{ this.page }} ページ',
                  ),
                },
                { type: 'Text', showIf: 'this.notes', content: '{{ this.notes }}' },
                {
                  type: 'Button',
                  label: text('Open', '打开', '開く'),
                  variant: 'secondary',
                  size: 'sm',
                  onClick: openBook,
                },
              ],
            },
          ],
        },
      ],
    },
    add: {
      type: 'Page',
      width: 'narrow',
      children: [
        { type: 'Heading', content: text('Add a book', '添加书籍', '本を追加') },
        {
          type: 'Section',
          children: [
            { type: 'TextInput', label: title, bindTo: 'draft.title' },
            { type: 'TextInput', label: author, bindTo: 'draft.author' },
            { type: 'NumberInput', label: pages, bindTo: 'draft.pages', min: 1 },
            {
              type: 'Row',
              fit: 'content',
              justify: 'end',
              children: [
                back,
                {
                  type: 'Button',
                  label: text('Put on the shelf', '放上书架', '棚に置く'),
                  disabled: '!state.draft.title',
                  onClick: [
                    {
                      type: 'operation.call',
                      operation: 'platform.db.insert',
                      params: {
                        collection: 'books',
                        rows: [
                          {
                            title: '{{ state.draft.title }}',
                            author: '{{ state.draft.author ?? "" }}',
                            pages: '{{ state.draft.pages ?? 0 }}',
                            page: 0,
                            status: 'next',
                            words: '{{ (state.draft.title + " " + (state.draft.author ?? "")).toLowerCase() }}',
                          },
                        ],
                      },
                    },
                    {
                      type: 'ui.toast',
                      variant: 'success',
                      message: template('On the shelf', '已放上书架', '棚に置きました'),
                    },
                    { type: 'state.set', target: 'draft', value: null },
                    { type: 'state.set', target: 'shelf', value: 'next' },
                    { type: 'navigate', to: 'shelf' },
                  ],
                },
              ],
            },
          ],
        },
      ],
    },
    book: {
      type: 'Page',
      width: 'narrow',
      children: [
        {
          type: 'Column',
          gap: 'sm',
          children: [
            { type: 'Heading', content: '{{ state.book.title }}' },
            { type: 'Text', variant: 'muted', content: '{{ state.book.author }}' },
          ],
        },
        {
          type: 'Section',
          children: [
            {
              type: 'RadioGroup',
              label: text('Shelf', '书架', '棚'),
              variant: 'chips',
              bindTo: 'book.status',
              options: shelves,
            },
            { type: 'NumberInput', label: text('Page', '读到第几页', '今のページ'), bindTo: 'book.page', min: 0 },
            {
              type: 'Slider',
              label: text('Rating', '评分', '評価'),
              bindTo: 'book.rating',
              min: 0,
              max: 5,
              showValue: true,
            },
            { type: 'Textarea', label: text('Notes', '笔记', 'メモ'), bindTo: 'book.notes', rows: 5 },
            {
              type: 'Row',
              fit: 'content',
              justify: 'end',
              children: [
                back,
                {
                  type: 'Button',
                  label: text('Remove', '移除', '削除'),
                  variant: 'secondary',
                  onClick: [
                    {
                      type: 'operation.call',
                      operation: 'platform.db.delete',
                      params: { collection: 'books', where: { _id: '{{ state.book._id }}' } },
                    },
                    { type: 'navigate', to: 'shelf' },
                  ],
                },
                {
                  type: 'Button',
                  label: text('Save', '保存', '保存'),
                  onClick: [
                    {
                      type: 'operation.call',
                      operation: 'platform.db.update',
                      params: {
                        collection: 'books',
                        where: { _id: '{{ state.book._id }}' },
                        patch: {
                          status: '{{ state.book.status }}',
                          page: '{{ state.book.page ?? 0 }}',
                          rating: '{{ state.book.rating }}',
                          notes: '{{ state.book.notes }}',
                        },
                      },
                    },
                    { type: 'state.set', target: 'shelf', value: '{{ state.book.status }}' },
                    { type: 'navigate', to: 'shelf' },
                  ],
                },
              ],
            },
          ],
        },
      ],
    },
  },
};
