import type { ArchetypeId, DensityId, DesignId } from '../document/design-ids.ts';
import { lines } from './guidance.ts';

export type PageWidth = 'narrow' | 'default' | 'wide';

/** One of the layouts in which an archetype can be built. */
export interface ArchetypeArrangement {
  /** Unique within its archetype only. */
  readonly id: string;
  /** Overrides the archetype's. */
  readonly pageWidth?: PageWidth;

  // Guidance for the Builder; the host never shows it.
  readonly summary: string;
  readonly layout: string;
}

/** A kind of product. */
export interface ProductArchetype {
  readonly id: ArchetypeId;
  /** The design languages that suit it, preferred first. */
  readonly designs: readonly DesignId[];
  readonly density: DensityId;
  readonly pageWidth: PageWidth;
  readonly arrangements: readonly [ArchetypeArrangement, ArchetypeArrangement, ArchetypeArrangement];

  // Guidance for the Builder; the host never shows it.
  readonly summary: string;
  /** Keywords, in English and Chinese, that suggest this archetype, followed by what belongs to others. */
  readonly signals: string;
  /** The visual centrepiece that the app is built around. */
  readonly signature: string;
  /** What applies to every arrangement. */
  readonly layout: string;
}

export const ITEM_IMAGES =
  '- Items live from their pictures: give the collection an `image` field, fill it with a `FileUpload` in the dialog that creates an item, and show it as the `image` of the item’s `Card`. Leave the field of an item without a picture empty: the card then draws a cover of its own from the title. Never put a placeholder address, a stock photo or the same picture into every row, as people notice at once and stop trusting the rest.';

export const ARCHETYPES: Readonly<Record<ArchetypeId, Omit<ProductArchetype, 'id'>>> = {
  workspace: {
    designs: ['console', 'classic', 'swiss', 'calm'],
    density: 'compact',
    pageWidth: 'wide',
    summary: 'A place where a team keeps records of one kind and moves them along, many times a day.',
    signals:
      'CRM, records, pipeline, inventory, back office, case management, admin panel; 客户管理/台账/库存/后台/进销存 (requests from others → inbox; figures only → dashboard; bookings → schedule)',
    signature: 'The dense table or board of records, with everything else within reach of it',
    layout: lines(
      'workspace — the records fill the screen, tools stay at its edges (every arrangement):',
      '- One toolbar `Row` with `fit: "content"`: search, filters as chips, then the primary `Button` that adds a record.',
      '- Create and edit in a `Modal`; never leave the list for a form.',
      '- Show the state of a record as a `Badge`, in the same colour wherever it appears.',
    ),
    arrangements: [
      {
        id: 'table',
        summary: 'Figures on top, one wide table below',
        layout: lines(
          '- A `Grid` of up to four `Stat` nodes, then a `Table` with `density: "compact"`, `defaultSort` and `rowActions` for the two most frequent changes.',
          '- A click on a row opens the record in a `Modal`; offer `selection` where people change many at once.',
        ),
      },
      {
        id: 'board',
        summary: 'One column for each stage, records as cards that move to the right',
        layout: lines(
          '- A `Grid` with one `Column` for each stage: its name with a `Badge` of the count, then a `List` of the stage’s records as `Card` nodes.',
          '- Every card carries a ghost `Button` that moves it to the next stage with a single click.',
        ),
      },
      {
        id: 'split',
        summary: 'List on the left, the chosen record on the right',
        layout: lines(
          '- A `Row` with `weights: [2, 3]`: a compact `Table` with two columns, beside it the chosen record in a `Card` with `KeyValue`, its notes and its actions.',
          '- Keep the chosen id in the state and select the first record at the start, so that the right side is never empty.',
        ),
      },
    ],
  },
  dashboard: {
    designs: ['swiss', 'bento', 'console', 'classic', 'calm', 'sporty', 'bauhaus'],
    density: 'regular',
    pageWidth: 'wide',
    summary: 'Answers at a glance how something is doing and what has changed since the last look.',
    signals:
      'dashboard, KPIs, analytics, metrics, reports, monitoring, sales figures; 看板/数据分析/报表/指标/大屏 (records to edit → workspace; one habit of one person → tracker; own money → account)',
    signature: 'One figure large enough to read from across the room',
    layout: lines(
      'dashboard — the answer first, its reasons below (every arrangement):',
      '- Name every figure in plain words and say in `hint` what it is compared with.',
      '- Compute figures from the collections with expressions; never write a number by hand.',
      '- Pick the `Chart` by the question: line for time, bar for comparison, pie only for two or three parts.',
    ),
    arrangements: [
      {
        id: 'metrics',
        summary: 'A row of key figures, then one large chart with its details',
        layout: lines(
          '- A `Grid` of four `Stat` nodes, the first with `size: "lg"`, then a `Row` with `weights: [2, 1]`: a `Card` with a line `Chart`, beside it a compact `Table`.',
        ),
      },
      {
        id: 'tiles',
        summary: 'Tiles of one size, each with one answer',
        layout: lines(
          '- A `Grid` with three columns of `Card` and `Stat` nodes. Put the most important one first, since some designs enlarge it.',
          '- One answer for each tile: a figure, a small `Chart` or a list of three.',
        ),
      },
      {
        id: 'report',
        pageWidth: 'default',
        summary: 'Chapters to be read from top to bottom, each with a figure and a sentence',
        layout: lines(
          '- One plain `Section` for each question: a `Chart` or a large `Stat`, then a `Text` that says what it means. Put a `Divider` between the chapters.',
        ),
      },
    ],
  },
  discovery: {
    designs: ['marketplace', 'cozy', 'magazine', 'poster', 'luxe', 'playful', 'sporty'],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'People look around among offers, compare a few and book or save one of them.',
    signals:
      'browse, find, book, listings, events, courses, restaurants, recipes, rentals; 找/预订/活动/课程/餐厅/菜谱 (cart and checkout → store; on a map → places; pictures alone → gallery)',
    signature: 'Rows of covers that make people want to open one',
    layout: lines(
      'discovery — one large search, then offers with pictures (every arrangement):',
      '- Filter with chips of the real categories, and say how many offers are left.',
      '- Open an offer in a `Modal` with its picture, three facts and one primary `Button`.',
      ITEM_IMAGES,
    ),
    arrangements: [
      {
        id: 'grid',
        summary: 'Search field, chips and a grid of cards',
        layout: lines(
          '- A `Heading` of `size: "display"`, a `TextInput` with `size: "lg"` and `icon: "search"`, chips below it, then a `List` with `columns: 3` of `Card` nodes with covers.',
        ),
      },
      {
        id: 'featured',
        summary: 'One offer in the spotlight, shelves of picks below it',
        layout: lines(
          '- A `Card` of `tone: "primary"` with `imageAspect: "banner"` for the offer of the week, then one `Section` for each theme with a `List` of `layout: "rail"`.',
        ),
      },
      {
        id: 'timeline',
        summary: 'Offers in the order of their dates, grouped by day',
        layout: lines(
          '- One plain `Section` for each day with a `Row` for every offer: time and title on the left, a small primary `Button` on the right. Leave out days that are over.',
        ),
      },
    ],
  },
  gallery: {
    designs: ['exhibit', 'magazine', 'marketplace', 'cozy', 'luxe', 'zen', 'bauhaus'],
    density: 'comfortable',
    pageWidth: 'wide',
    summary: 'A collection of pictures that is looked at more than it is read.',
    signals:
      'photos, artwork, mood board, inspiration, moments, design references, wallpaper; 相册/图库/作品墙/灵感/摄影 (a person’s own work → profile; things for sale → store; music or video → media)',
    signature: 'The wall of pictures itself, without frames around it',
    layout: lines(
      'gallery — pictures first, words on demand (every arrangement):',
      '- No text over pictures and at most one line under them.',
      '- Open a picture in a `Modal` with `size: "lg"`, with its story and the way to the next one.',
      ITEM_IMAGES,
    ),
    arrangements: [
      {
        id: 'wall',
        summary: 'One dense wall of pictures in their own proportions',
        layout: lines(
          '- Chips of the tags, then a `List` with `layout: "masonry"` and `columns: 4` of `Card` nodes with `imageAspect: "auto"` and no description.',
        ),
      },
      {
        id: 'collections',
        summary: 'One shelf for each album or theme',
        layout: lines(
          '- One `Section` for each album with a `List` of `layout: "rail"` and square covers, and a ghost `Button` that opens the whole album on a page of its own.',
        ),
      },
      {
        id: 'spotlight',
        summary: 'One large picture with its story, thumbnails below',
        layout: lines(
          '- A `Row` with `weights: [3, 2]`: the chosen picture at full width, beside it its title, a few sentences and one action. Below, a `List` of `layout: "rail"` with small squares that change the choice.',
        ),
      },
    ],
  },
  assistant: {
    designs: ['classic', 'console', 'cozy', 'calm'],
    density: 'regular',
    pageWidth: 'narrow',
    summary: 'An AI agent that people talk to, and that knows or does one thing well.',
    signals:
      'chatbot, assistant, ask questions, tutor, advisor, copilot, write for me; 助手/问答/聊天/顾问/帮我写 (input and one result → tool; people talking to each other → community)',
    signature: 'The conversation, with a first question that is easy to ask',
    layout: lines(
      'assistant — the conversation is the app (every arrangement):',
      '- Offer three `suggestions` in the `ChatPanel`, each a whole question that a newcomer would ask.',
      '- Say in one muted `Text` what the agent knows and what it doesn’t.',
    ),
    arrangements: [
      {
        id: 'chat',
        summary: 'Nothing but the conversation',
        layout: lines(
          '- A `Heading`, one muted `Text` and a `ChatPanel` that takes the rest of the height. Everything the agent produces appears in its answers.',
        ),
      },
      {
        id: 'split',
        pageWidth: 'wide',
        summary: 'The conversation beside what it works on',
        layout: lines(
          '- A `Row` with `weights: [3, 2]`: the `ChatPanel`, beside it a `Card` with the sources, notes or results that the agent reads and writes. Update that side through the agent’s bindings.',
        ),
      },
      {
        id: 'tasks',
        summary: 'Ready-made tasks that start the agent with one click',
        layout: lines(
          '- A `Textarea` for free wishes, then a `Grid` with two columns of `Card` nodes, each a task with a sentence and a `Button` that invokes the agent. Show its answer in a `Card` of `tone: "muted"` below.',
        ),
      },
    ],
  },
  wizard: {
    designs: ['fresh', 'cozy', 'classic', 'swiss', 'calm', 'playful'],
    density: 'comfortable',
    pageWidth: 'narrow',
    summary: 'Leads a person through a few questions to one finished result.',
    signals:
      'step by step, onboarding, application, configurator, quote, checklist, quiz with a result; 步骤/申请/向导/报价/测评 (answers of many people → collect; one field and one result → tool)',
    signature: 'The question of the moment, alone on its page',
    layout: lines(
      'wizard — one decision at a time, and the end always in sight (every arrangement):',
      '- Show the way with a `Progress` or a `Stepper`, and let people go back without losing anything.',
      '- Say next to the field what is still missing; `canNext` alone only keeps people from going on.',
      '- End with a page that sums up and offers the next useful step.',
    ),
    arrangements: [
      {
        id: 'steps',
        summary: 'A page for each question, with the way shown above',
        layout: lines(
          '- A `Stepper` with three to six steps, each with a `Card` of one to three fields and a `canNext` condition. The last step shows the result and stores it.',
        ),
      },
      {
        id: 'summary',
        pageWidth: 'default',
        summary: 'The form on the left, its live result on the right',
        layout: lines(
          '- A `Row` with `weights: [3, 2]`: the questions in a few `Section` nodes, beside them a `Card` of `tone: "muted"` that repeats the answers and computes the total while people type.',
        ),
      },
      {
        id: 'choose',
        summary: 'First one of a few cards, then the details',
        layout: lines(
          '- A `Grid` of up to three `Card` nodes, the recommended one with `tone: "primary"`, each with a `Button` that stores the choice. The form for the details appears below once something is chosen.',
        ),
      },
    ],
  },
  account: {
    designs: ['fresh', 'cozy', 'bento', 'swiss', 'calm'],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'One person’s balance of money, points or time, with what went in and out.',
    signals: 'expenses, budget, wallet, savings, allowance, points, split the bill; 记账/预算/钱包/存钱/积分/AA',
    signature: 'The balance, larger than anything else on the page',
    layout: lines(
      'account — the balance first, then how it came about (every arrangement):',
      '- Adding an entry takes three fields and two seconds: amount, category, done.',
      '- Format money with one currency everywhere, and tell in from out by a sign as well as by colour.',
    ),
    arrangements: [
      {
        id: 'balance',
        summary: 'The balance on top, the entries below',
        layout: lines(
          '- A `Stat` with `size: "lg"`, two large `Button` nodes for in and out, then the latest entries in a `List` grouped by day, each with its category and amount.',
        ),
      },
      {
        id: 'budgets',
        summary: 'A card for each budget with what is left of it',
        layout: lines(
          '- A `Grid` with three columns of `Card` nodes, each with a `Progress` that turns to `variant: "destructive"` when the budget is used up, and a ghost `Button` that adds an entry to it.',
        ),
      },
      {
        id: 'calendar',
        summary: 'The month as a calendar of sums',
        layout: lines(
          '- A `Stat` of the month, then a `Matrix` with seven columns whose cells show the sum of the day, tinted by its size. A click on a day lists its entries below.',
        ),
      },
    ],
  },
  editorial: {
    designs: ['magazine', 'exhibit', 'notebook', 'swiss', 'broadsheet', 'luxe', 'zen'],
    density: 'regular',
    pageWidth: 'narrow',
    summary: 'Texts to be read in peace: an article, a newsletter, a handbook, a long story.',
    signals:
      'blog, article, newsletter, essay, documentation, handbook, story; 博客/文章/专栏/手册/故事 (a website that sells → landing; lessons and exercises → learning)',
    signature: 'The headline and the first paragraph below it',
    layout: lines(
      'editorial — everything serves the reading (every arrangement):',
      '- Lines of 60 to 75 characters, one column, no cards around paragraphs.',
      '- Long texts live in `Markdown`; headings in them follow the order of the levels.',
    ),
    arrangements: [
      {
        id: 'column',
        summary: 'One text in one column',
        layout: lines(
          '- A `Heading` of `size: "display"`, a `Text` of `size: "lead"`, then the text itself. A `Section` of `variant: "band"` holds the one figure or quotation that should stay in mind.',
        ),
      },
      {
        id: 'digest',
        pageWidth: 'default',
        summary: 'Short pieces under a few headings',
        layout: lines(
          '- One plain `Section` for each theme with its pieces as `Card` nodes: a headline, two lines and a `Link` to the whole text. Put the newest first and show its date.',
        ),
      },
      {
        id: 'cover',
        pageWidth: 'default',
        summary: 'A cover that fills the screen, then the story with notes beside it',
        layout: lines(
          '- A `Hero` with `background: "mesh"` or a picture, then a `Row` with `weights: [2, 1]`: the story in chapters, beside it figures and notes as `Stat` and muted `Text` nodes.',
        ),
      },
    ],
  },
  tool: {
    designs: ['cozy', 'notebook', 'terminal', 'bento', 'playful', 'zen', 'pixel', 'sporty'],
    density: 'regular',
    pageWidth: 'narrow',
    summary: 'Does one small job: something goes in, the result comes out at once.',
    signals:
      'calculator, converter, generator, timer, randomizer, name picker, translator; 计算器/转换/生成器/计时/抽签 (several questions → wizard; a talk with an AI → assistant; daily entries → tracker)',
    signature: 'The result, in the largest type of the page',
    layout: lines(
      'tool — input, one button, result, all on one screen (every arrangement):',
      '- Start with a sensible example in the fields, so that the first click already shows something.',
      '- Keep the latest results in the session below the tool, with a way to clear them.',
    ),
    arrangements: [
      {
        id: 'focused',
        summary: 'Everything in a single card',
        layout: lines(
          '- A `Card` of `tone: "primary"` with the result as a large `Stat`, the field and the `Button` in this order. The history follows below as a plain `Section`.',
        ),
      },
      {
        id: 'split',
        pageWidth: 'default',
        summary: 'Input on the left, result on the right',
        layout: lines(
          '- A `Row` with `weights: [1, 1]`: a `Card` with the fields, beside it a `Card` of `tone: "primary"` with the result and a way to copy or download it.',
        ),
      },
      {
        id: 'tracker',
        summary: 'A large readout with a heatmap of past days',
        layout: lines(
          '- A `Stat` with `size: "lg"`, one large `Button` that counts, then a square `Matrix` of the last weeks with `colorMode: "scale"` and the latest entries as a short list.',
        ),
      },
    ],
  },
  landing: {
    designs: [
      'magazine',
      'marketplace',
      'exhibit',
      'poster',
      'cozy',
      'luxe',
      'zen',
      'bauhaus',
      'broadsheet',
      'playful',
    ],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'A website that presents a business, a product or an occasion and asks for one thing.',
    signals:
      'website, homepage, product page, company site, wedding, launch, menu of services; 官网/主页/介绍页/婚礼/宣传 (a person and their work → profile; ordering → store; sign-ups as the main thing → collect)',
    signature: 'The first screen: one promise, one picture, one button',
    layout: lines(
      'landing — one promise, its proof, one thing to do (every arrangement):',
      '- A sticky `Navbar` with at most four links to anchors, and a `Footer` with the real contact data.',
      '- Repeat the same primary `Button`, in the same words, at the top and at the end.',
      ITEM_IMAGES,
    ),
    arrangements: [
      {
        id: 'story',
        summary: 'A large opening, three reasons, then the facts',
        layout: lines(
          '- A `Hero` with `align: "left"` and two buttons, a `Grid` with three columns of `Card` nodes, then a `Section` of `variant: "band"` with the figures that prove the promise.',
        ),
      },
      {
        id: 'catalog',
        summary: 'What there is, by category, with prices',
        layout: lines(
          '- A `Heading` of `size: "display"`, then one plain `Section` for each category with a `Grid` of `Card` nodes with pictures, and at the end a band with the way to order or ask.',
        ),
      },
      {
        id: 'event',
        summary: 'Date and place in front, programme and people below',
        layout: lines(
          '- A centred `Hero` with date, place and one `Button`, the programme as rows with their times, then the people as `Card` nodes with an `Avatar`. Add a `Map` when finding the place matters.',
        ),
      },
    ],
  },
  game: {
    designs: ['poster', 'terminal', 'bento', 'pixel', 'playful', 'sporty'],
    density: 'regular',
    pageWidth: 'default',
    summary: 'Something to play, alone or in turns, with rules, a score and another round.',
    signals: 'game, puzzle, quiz night, chess, snake, cards, memory, word game, escape room; 游戏/益智/棋/答题/闯关',
    signature: 'The playing field, drawn as large as the window allows',
    layout: lines(
      'game — the field in the middle, everything else out of the way (every arrangement):',
      '- Draw fields with `Matrix` or `Canvas`; run time with `Tick` and keys with `KeyListener`, and offer buttons for touch.',
      '- Keep the score in sight, and end every round with the result and one `Button` for the next.',
    ),
    arrangements: [
      {
        id: 'board',
        summary: 'The board with a panel of score and moves',
        layout: lines(
          '- A `Row` with `weights: [2, 1]`: the board as a square `Matrix` with `onCellClick`, beside it a `Card` with the score, whose turn it is and the buttons for undo and a new game.',
        ),
      },
      {
        id: 'arena',
        pageWidth: 'narrow',
        summary: 'The field alone in the centre, for quick reactions',
        layout: lines(
          '- A `Stat` of the score, the field as a `Canvas` or a `Grid` of large cards, then one or two large `Button` nodes. Explain the keys in one muted line below.',
        ),
      },
      {
        id: 'quiz',
        pageWidth: 'narrow',
        summary: 'One question after another with large answers',
        layout: lines(
          '- A `Progress` of the round, a `Card` with the question as a `Heading`, then a `Grid` with two columns of `Button` nodes of `size: "lg"`. Show at once whether the answer was right, and why.',
        ),
      },
    ],
  },
  schedule: {
    designs: ['calm', 'fresh', 'classic', 'swiss', 'cozy'],
    density: 'regular',
    pageWidth: 'wide',
    summary: 'Who or what is taken when: appointments, shifts, rooms, classes.',
    signals:
      'appointments, booking calendar, shifts, timetable, room reservation, rota; 排班/预约/课表/会议室/日程 (events to browse → discovery; own habits → tracker)',
    signature: 'The week with its free and taken hours',
    layout: lines(
      'schedule — time is the grid, and free slots are the offer (every arrangement):',
      '- Ghost buttons step to the previous and the next period; one button returns to today.',
      '- A click on a free slot opens the `Modal` for a new entry with date and time filled in.',
      '- Refuse overlaps in the operation that stores an entry, not only on the page.',
    ),
    arrangements: [
      {
        id: 'week',
        summary: 'Days as columns, hours as rows',
        layout: lines(
          '- A `Matrix` with `colorMode: "categorical"` and `showValues`: one column for each day, one row for each hour, taken cells in tints of the primary colour. The next entries follow as a list.',
        ),
      },
      {
        id: 'day',
        pageWidth: 'default',
        summary: 'One day from morning to evening, the month beside it',
        layout: lines(
          '- A `Row` with `weights: [3, 1]`: the day as a list of hours with their entries, beside it a small square `Matrix` of the month that changes the day, and two `Stat` nodes.',
        ),
      },
      {
        id: 'resources',
        summary: 'A lane for each person or room',
        layout: lines(
          '- Chips choose the day; below, one `Row` for each person or room with its entries as small `Card` nodes in the order of time, and free stretches as ghost buttons.',
        ),
      },
    ],
  },
  community: {
    designs: ['cozy', 'magazine', 'notebook', 'poster', 'playful', 'broadsheet'],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'People write to each other: posts, topics, answers, a wall of notes.',
    signals:
      'forum, feed, posts, comments, club, neighbourhood, guestbook, message board; 社区/论坛/动态/留言/圈子 (requests with a state → inbox; a talk with an AI → assistant)',
    signature: 'The latest post, with the face of who wrote it',
    layout: lines(
      'community — people before features (every arrangement):',
      '- Every post shows an `Avatar`, a name and how long ago it was; take the author from `runtime.viewer`.',
      '- Let people write from the top of the page, and change or delete only what is their own: say so in the access rules too.',
    ),
    arrangements: [
      {
        id: 'feed',
        pageWidth: 'narrow',
        summary: 'The newest posts in one stream',
        layout: lines(
          '- A `Card` with a `Textarea` and a small `Button` to post, then a `List` of `Card` nodes: author, text, picture if there is one, and a line with reactions and answers.',
        ),
      },
      {
        id: 'forum',
        summary: 'Topics with their number of answers',
        layout: lines(
          '- A `Row` with `weights: [3, 1]`: topics as rows with author, title, a `Badge` of the category and the count of answers; beside them the categories. A topic opens on a page of its own.',
        ),
      },
      {
        id: 'wall',
        pageWidth: 'wide',
        summary: 'Notes pinned side by side',
        layout: lines(
          '- A `Card` of `tone: "primary"` with the notice that everybody should see, then a `List` with `layout: "masonry"` of notes, each with its text, an `Avatar` and a `Badge`.',
        ),
      },
    ],
  },
  learning: {
    designs: ['notebook', 'fresh', 'cozy', 'bento', 'calm', 'playful'],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'Teaches something in lessons, exercises or cards and remembers how far one has come.',
    signals:
      'course, lessons, vocabulary, flashcards, exam training, tutorial, homework; 课程/背单词/刷题/教程/考试 (texts to read → editorial; play for a score → game; a talk with a tutor → assistant)',
    signature: 'The next lesson, with one button to go on',
    layout: lines(
      'learning — always one clear next step (every arrangement):',
      '- Show how far one has come as a `Progress`, and store it with the person, not with the session.',
      '- Answer every exercise at once: right or wrong, then one sentence why.',
    ),
    arrangements: [
      {
        id: 'path',
        summary: 'Lessons as a way from the first to the last',
        layout: lines(
          '- A `Progress` of the whole course, then the lessons in order: done ones with a check, the current one as a `Card` of `tone: "primary"` with a large `Button`, later ones muted.',
        ),
      },
      {
        id: 'lesson',
        pageWidth: 'wide',
        summary: 'The outline beside the open lesson',
        layout: lines(
          '- A `Row` with `weights: [1, 3]`: the outline in a `Card` of `tone: "muted"`, beside it the lesson as `Markdown`, a short exercise with a `RadioGroup`, and buttons to the previous and the next lesson.',
        ),
      },
      {
        id: 'cards',
        pageWidth: 'narrow',
        summary: 'One card at a time: remember, turn, judge',
        layout: lines(
          '- A `Card` of `tone: "primary"` with the question as a large `Heading`; a click shows the answer, then two large `Button` nodes say whether it was known. Cards that were not come back sooner.',
        ),
      },
    ],
  },
  store: {
    designs: ['marketplace', 'cozy', 'fresh', 'poster', 'playful', 'luxe'],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'Things are chosen, put into a cart and ordered, by customers or at a counter.',
    signals:
      'shop, order, cart, menu, takeaway, point of sale, merchandise; 点餐/商城/下单/购物车/收银 (offers without a cart → discovery; stock keeping → workspace)',
    signature: 'The product with its price and the button that adds it',
    layout: lines(
      'store — add with one click, and the total always in sight (every arrangement):',
      '- Keep the cart in the session state as a list of product id and quantity, and compute the total from the collection.',
      '- Check prices again in the operation that places the order; never take them from the page.',
      ITEM_IMAGES,
    ),
    arrangements: [
      {
        id: 'menu',
        pageWidth: 'wide',
        summary: 'Categories, dishes and the order side by side',
        layout: lines(
          '- A `Row` with `weights: [1, 3, 2]`: the categories as buttons, the dishes in one `Section` for each category with a small add button, and the order in a `Card` of `tone: "muted"` with its total.',
        ),
      },
      {
        id: 'catalog',
        summary: 'Products in a grid, the cart in a bar below',
        layout: lines(
          '- Search and chips, a `List` with `columns: 4` of `Card` nodes with picture, price and an add button, then a `Card` of `tone: "primary"` with the sum and the way to the checkout.',
        ),
      },
      {
        id: 'counter',
        pageWidth: 'wide',
        summary: 'Large keys for the staff, the receipt beside them',
        layout: lines(
          '- A `Row` with `weights: [3, 2]`: a `Grid` with three columns of products that add with one tap, beside it the receipt with quantities, the total as a large `Stat` and the `Button` to pay.',
        ),
      },
    ],
  },
  inbox: {
    designs: ['console', 'classic', 'swiss', 'calm'],
    density: 'compact',
    pageWidth: 'wide',
    summary: 'Requests come in from people, somebody takes them, answers them and closes them.',
    signals:
      'tickets, support, helpdesk, requests, approvals, complaints, repairs; 工单/客服/审批/报修/反馈 (own records → workspace; the form alone → collect)',
    signature: 'The queue, with the oldest open request on top',
    layout: lines(
      'inbox — what waits longest comes first (every arrangement):',
      '- Every request shows its state, who has it and how long it has waited.',
      '- Answer, hand over and close without leaving the page; ask before closing without an answer.',
    ),
    arrangements: [
      {
        id: 'triage',
        summary: 'The queue on the left, the open request on the right',
        layout: lines(
          '- A `Row` with `weights: [2, 3]`: the queue as `Card` nodes, the chosen one with `tone: "primary"`; beside it the request with its sender, its text, a `Textarea` for the answer and two buttons.',
        ),
      },
      {
        id: 'board',
        summary: 'A column for each state',
        layout: lines(
          '- A `Grid` with one `Column` for each state and its count, requests as `Card` nodes with the `Avatar` of who has them and a ghost `Button` that moves them on.',
        ),
      },
      {
        id: 'thread',
        pageWidth: 'default',
        summary: 'One request as a conversation, its facts beside it',
        layout: lines(
          '- A `Row` with `weights: [3, 1]`: the messages in order, the answers of the team with `tone: "muted"`, a `Textarea` at the end; beside them state, owner and dates as `KeyValue`.',
        ),
      },
    ],
  },
  collect: {
    designs: ['fresh', 'classic', 'cozy', 'swiss', 'calm'],
    density: 'regular',
    pageWidth: 'default',
    summary: 'Many people fill in the same form, and one person sees what came together.',
    signals:
      'form, sign-up, registration, survey, RSVP, poll, waiting list, feedback form; 报名/问卷/登记/投票/表单 (requests that need an answer → inbox; a result for the person asked → wizard)',
    signature: 'A form so short that people finish it standing',
    layout: lines(
      'collect — few questions, a clear thank you, results in one place (every arrangement):',
      '- Ask only what will be used, mark what is optional, and put the easy questions first.',
      '- Let everyone submit but only the owner read the answers: set this in the access rules.',
    ),
    arrangements: [
      {
        id: 'form',
        pageWidth: 'wide',
        summary: 'The form beside the answers so far',
        layout: lines(
          '- A `Row` with `weights: [2, 3]`: a `Card` with the form and its large `Button`, beside it the count of answers as `Stat` nodes and the answers in a compact `Table`.',
        ),
      },
      {
        id: 'signup',
        pageWidth: 'narrow',
        summary: 'An invitation with places left and one button',
        layout: lines(
          '- A `Card` of `tone: "primary"` with the occasion as a display `Heading`, its facts with icons, a `Progress` of the places taken and the `Button` to join. Below it, who comes.',
        ),
      },
      {
        id: 'survey',
        summary: 'One question after another, the results as a chart',
        layout: lines(
          '- A `Row` with `weights: [1, 1]`: a `Progress` and a `Card` with one question as a `RadioGroup`, beside it the answers of everybody as a bar `Chart`, shown once one has answered.',
        ),
      },
    ],
  },
  places: {
    designs: ['marketplace', 'magazine', 'cozy', 'classic', 'bauhaus'],
    density: 'regular',
    pageWidth: 'wide',
    summary: 'Where things are and how to get there: spots on a map, a route, a directory.',
    signals:
      'map, nearby, travel plan, route, city guide, store locator, hiking; 地图/附近/行程/攻略/门店 (offers to book → discovery; appointments → schedule)',
    signature: 'The map, with numbers that repeat in the list',
    layout: lines(
      'places — the map and the list show the same things (every arrangement):',
      '- Store `lat` and `lng` with every place, found once with the geocoding operation when it is added.',
      '- A click on a marker chooses the place in the list, and the other way round.',
      ITEM_IMAGES,
    ),
    arrangements: [
      {
        id: 'map',
        summary: 'The map with the list of its places beside it',
        layout: lines(
          '- A `Row` with `weights: [3, 2]`: a `Map` with `height: "lg"`, beside it search, chips and the places as numbered rows. The chosen place shows its details above the list.',
        ),
      },
      {
        id: 'itinerary',
        pageWidth: 'default',
        summary: 'Stop after stop, day by day',
        layout: lines(
          '- A `Map` with `lines` for the route, chips for the days, then the stops in order with time, number, name and what to do there. Changing the order renumbers them.',
        ),
      },
      {
        id: 'directory',
        pageWidth: 'default',
        summary: 'Places by district or kind, with their addresses',
        layout: lines(
          '- A large search field, then one `Section` for each district with a `Grid` of `Card` nodes: picture, name, address with the icon `map-pin`, and a `Button` that shows the place on the map.',
        ),
      },
    ],
  },
  profile: {
    designs: ['exhibit', 'magazine', 'swiss', 'poster', 'notebook', 'luxe', 'zen', 'bauhaus'],
    density: 'comfortable',
    pageWidth: 'narrow',
    summary: 'One person shows who they are: links, work, career.',
    signals: 'portfolio, link in bio, résumé, CV, business card, about me, freelancer; 个人主页/作品集/简历/名片',
    signature: 'The name and the face, then one sentence',
    layout: lines(
      'profile — one person, one sentence, one way to get in touch (every arrangement):',
      '- Begin with an `Avatar` of `size: "lg"`, the name as `Heading` and a sentence that says what the person does.',
      '- Put the one contact that is really read on a primary `Button`; the others are icons.',
    ),
    arrangements: [
      {
        id: 'links',
        summary: 'A centred column of large links',
        layout: lines(
          '- Everything in one centred `Column`: face, name, sentence, then one `Card` for each link with its title and an arrow, the most important one with `tone: "primary"`.',
        ),
      },
      {
        id: 'portfolio',
        pageWidth: 'wide',
        summary: 'The work in large pictures',
        layout: lines(
          '- Chips for the kinds of work, then a `List` with `columns: 3` of `Card` nodes with large covers. A piece opens on a page or in a `Modal` with its story and its result.',
          ITEM_IMAGES,
        ),
      },
      {
        id: 'resume',
        pageWidth: 'default',
        summary: 'Stations and skills on one page that prints well',
        layout: lines(
          '- A `Row` with `weights: [1, 2]`: contact, languages and skills as `Badge` nodes, beside them the stations, newest first, each with its years, its place and one line of what came of it.',
        ),
      },
    ],
  },
  media: {
    designs: ['magazine', 'poster', 'exhibit', 'cozy', 'zen', 'broadsheet', 'pixel'],
    density: 'comfortable',
    pageWidth: 'default',
    summary: 'Music, podcasts or videos to find, to play and to keep.',
    signals:
      'music, playlist, podcast, videos, films to watch, audiobooks, audio guide, radio; 音乐/播客/视频/歌单/影单',
    signature: 'The cover of what plays now',
    layout: lines(
      'media — what plays stays in sight, what comes next is one click away (every arrangement):',
      '- Play with `Audio` or `Video` and keep the chosen piece in the state, so that every page knows it.',
      '- Show the length with every piece, and mark what has been heard or seen.',
      ITEM_IMAGES,
    ),
    arrangements: [
      {
        id: 'library',
        summary: 'Shelves of covers with a bar for what plays',
        layout: lines(
          '- A `List` of `layout: "rail"` with square covers, a `Card` of `tone: "primary"` with the current piece and its player, then all pieces as numbered rows with their length.',
        ),
      },
      {
        id: 'episodes',
        summary: 'One show with its episodes',
        layout: lines(
          '- A `Row` with `weights: [1, 2]`: the cover, beside it the title of the show, a lead sentence and the `Button` that plays the newest episode; below, the episodes with date, length and a play button.',
        ),
      },
      {
        id: 'player',
        summary: 'The current piece large, the queue beside it',
        layout: lines(
          '- A `Row` with `weights: [3, 2]`: a `Card` with a wide cover, title and player, beside it the queue as rows that start with a click. When a piece ends, the next one begins.',
        ),
      },
    ],
  },
  tracker: {
    designs: ['bento', 'fresh', 'notebook', 'swiss', 'sporty', 'calm'],
    density: 'regular',
    pageWidth: 'default',
    summary: 'One person notes one thing every day and sees what becomes of it.',
    signals:
      'habits, weight, mood, workouts, water, sleep, reading log, goals; 打卡/习惯/体重/心情/健身/目标 (money → account; figures of a team → dashboard; a single count → tool)',
    signature: 'The streak or the curve that nobody wants to break',
    layout: lines(
      'tracker — today first, the past as a reward (every arrangement):',
      '- Noting something takes one tap or one number; the date is today unless somebody changes it.',
      '- Store one entry for each day, and let a second one on the same day replace or add to it, whichever the value needs.',
    ),
    arrangements: [
      {
        id: 'log',
        summary: 'A quick entry, the curve and the latest days',
        layout: lines(
          '- A `Card` of `tone: "primary"` with a `NumberInput` and a `Button`, then a line `Chart` of the last weeks beside `Stat` nodes of average and best, then the entries as a list.',
        ),
      },
      {
        id: 'streak',
        summary: 'A calendar of filled days',
        layout: lines(
          '- A `Stat` with `size: "lg"` of the days in a row, a large `Button` for today, then a square `Matrix` of the last months with `colorMode: "scale"`. A click on a day corrects it.',
        ),
      },
      {
        id: 'goals',
        summary: 'A card for each goal with how far it is',
        layout: lines(
          '- A `Grid` with two columns of `Card` nodes, each with a `Progress`, what is left in words and a small `Button` that adds a step. Finished goals move to a section of their own.',
        ),
      },
    ],
  },
};
