/*
 * Holds the fixed data behind each design language: page width, fonts, preferred appearance,
 * palette moods and guidance texts. `DESIGNS` is keyed by design id; `DESIGN_CATALOG` in
 * design-languages.ts walks `DESIGN_IDS`, joins each id to its entry and so makes the complete
 * `DesignLanguage` objects that `getDesign` searches. From there `resolveThemeFonts` takes the
 * font pair, while the guidance test in archetypes.test.ts scans the texts for names in backticks.
 * Editing an entry can therefore change the fonts of themes that name no fonts of their own, as
 * well as the advice on components.
 */
import type { AppFontId, DesignId, PaletteMoodId } from '../document/design-ids.ts';
import { lines } from './guidance.ts';

/** The structure of a look: the surfaces, borders, typography and ornaments that a theme's colours are applied to. */
export interface DesignLanguage {
  /**
   * Entries in `DESIGNS` leave this out, because their key already says it. `DESIGN_CATALOG` fills
   * it in from `DESIGN_IDS`, so an object read straight from `DESIGNS` has no `id`, while one
   * returned by `getDesign` does.
   */
  readonly id: DesignId;
  /** The language's default body and heading fonts. */
  readonly fonts?: { readonly fontId: AppFontId; readonly displayFontId: AppFontId };
  /**
   * Required, so a design always has a width to offer, whereas `archetypePageWidth` may return
   * undefined. The reading-led looks `magazine`, `notebook` and `zen` are narrow; `swiss`,
   * `console`, `marketplace` and `exhibit` are wide; the rest use `default`.
   */
  readonly pageWidth: 'narrow' | 'default' | 'wide';
  /** Advice for the choice of a palette, where the language is made for one appearance. */
  readonly appearance?: 'light' | 'dark';
  /** The palette moods that suit it, best first. */
  readonly moods: readonly PaletteMoodId[];

  // Guidance for the Builder; the host never shows it.
  readonly summary: string;
  /**
   * One short line on the character of the look, written as a sentence with a full stop. It speaks
   * of mood and voice, while `summary` describes what is visible on the page.
   */
  readonly tone: string;
  /**
   * A lower-case fragment without a full stop, such as "calm, serious or sensitive subjects". It
   * names the products, subjects or uses the look is wrong for, so it has to read as the end of a
   * sentence and not as one of its own.
   */
  readonly clashesWith: string;
  /**
   * The first line is the design's id, a colon and what the look does by itself; each further line
   * starts with "- " and gives one piece of advice. Names in backticks are checked against the
   * components for web apps: a capitalised word must be a component type, and a pair such as
   * `columns: 4` or `size: "lg"` must be accepted by some component's schema. The part after the
   * colon is parsed as JSON, so strings need double quotes. A lone prop name like `rowActions`
   * passes unchecked, so a misspelt one goes unnoticed.
   */
  readonly compose: string;
}

/**
 * The body font comes first, the heading font second. Both parameters have the same type, so the
 * compiler won't notice a swap: `fonts('inter', 'fraunces')` sets text in Inter and headings in
 * Fraunces, and the reverse would compile as well. The pair is only a default, and a theme may
 * replace either half alone: `cozy` gives nunito and jakarta, but with a theme `fontId` of `lora`
 * the result is lora with jakarta headings.
 */
const fonts = (fontId: AppFontId, displayFontId: AppFontId) => ({ fontId, displayFontId });

/**
 * The `Record` type demands one entry for every `DesignId` and refuses unknown keys, so a new
 * language needs its id in design-ids.ts and its data here. The order of entries has no effect on
 * `DESIGN_CATALOG`, which follows `DESIGN_IDS`. Leaving out `fonts`, as `classic`, `terminal` and
 * `pixel` do, means `resolveThemeFonts` returns undefined for each font the theme doesn't set.
 * Leaving out `appearance` means the look isn't tied to light or dark. The order within `moods`
 * matters: `cozy` puts `soft` before `vibrant` because the first suits it better.
 */
export const DESIGNS: Readonly<Record<DesignId, Omit<DesignLanguage, 'id'>>> = {
  classic: {
    pageWidth: 'default',
    moods: ['professional', 'soft'],
    summary:
      'The plain look of the platform: bordered cards with modest corners, boxed sections, filled primary buttons, outlined inputs. Nothing is decorated, so the content and the colours carry the page.',
    tone: 'Neutral and familiar, a tool that steps back behind its task.',
    clashesWith: 'apps that need a personality of their own',
    compose: lines(
      'classic: no rules of its own; every component keeps its default look.',
      '- Let structure do the work: one `Section` for each task, a `Row` with `fit: "content"` for its actions.',
      '- Use `Card` with `tone: "muted"` for what is secondary, and a single `Button` with `variant: "primary"` on each surface.',
    ),
  },
  magazine: {
    pageWidth: 'narrow',
    fonts: fonts('inter', 'fraunces'),
    moods: ['professional', 'soft'],
    summary:
      'Open page of thin rules in place of boxes: sections start under a dark hairline, cards and figures have no frame, headings and numbers are set in a serif, labels in small tracked capitals, inputs are a single underline.',
    tone: 'Considered and literate, like a well edited monthly.',
    clashesWith: 'rushed, busy or playful products',
    compose: lines(
      'magazine: turns boxes into ruled columns and sets headings, card titles and figures in the display serif.',
      '- Open with a `Heading` of `size: "display"` and a `Text` of `size: "lead"`; leave room around both.',
      '- Mark the one story that matters with a `Card` of `tone: "primary"`, which gets a heavy top rule.',
      '- Put a pause between chapters with a `Section` of `variant: "band"`.',
      '- Give a key figure a `Stat` with `size: "lg"`; it becomes a large serif numeral.',
    ),
  },
  cozy: {
    pageWidth: 'default',
    fonts: fonts('nunito', 'jakarta'),
    moods: ['soft', 'vibrant'],
    summary:
      'Soft, rounded and warm: borderless tinted sections, white cards floating on a gentle shadow, figures on tinted tiles, heavy friendly headings, pill buttons and generously rounded inputs with a wide focus glow.',
    tone: 'Warm and close, like a note from somebody who knows you.',
    clashesWith: 'serious, formal or high-stakes work',
    compose: lines(
      'cozy: floats white cards on tinted washes and rounds every control into a pill.',
      '- Group with a `Section` and let its tint do the framing; no `Divider` inside.',
      '- Place figures in a `Grid` of `Stat` tiles, two or three beside each other.',
      '- Greet people with a `Card` of `tone: "primary"` and one `Button` of `size: "lg"` inside.',
    ),
  },
  swiss: {
    pageWidth: 'wide',
    fonts: fonts('inter', 'space-grotesk'),
    moods: ['bold', 'professional'],
    summary:
      'Strict grid in black rules: top-level sections are numbered 01, 02, 03 under a heavy line, cards are square with dark borders, figures stand tall under a thick bar, titles and buttons are bold tracked capitals without any rounding.',
    tone: 'Exact and confident, everything measured and nothing extra.',
    clashesWith: 'cute, soft or whimsical products',
    compose: lines(
      'swiss: numbers the top-level sections and aligns everything to heavy rules and square corners.',
      '- Build the page from three to five `Section` nodes directly under the `Page`, since only those are numbered.',
      '- Keep section titles to one or two words; they are set in small capitals beside the numeral.',
      '- Lead with a `Heading` of `size: "display"` and a row of `Stat` nodes, the first with `size: "lg"`.',
      '- Use a `Grid` with equal columns rather than cards of mixed widths.',
    ),
  },
  poster: {
    pageWidth: 'default',
    fonts: fonts('space-grotesk', 'space-grotesk'),
    moods: ['vibrant', 'bold'],
    summary:
      'Loud print look: thick dark frames with hard offset shadows around cards, tables and buttons, extra heavy type, bands in the accent colour, a primary card filled edge to edge, buttons that press down onto their shadow.',
    tone: 'Bold and cheeky, shouting one thing at a time.',
    clashesWith: 'calm, serious or sensitive subjects',
    compose: lines(
      'poster: frames everything in thick ink with hard shadows and very heavy type.',
      '- Say one thing at the top with a `Hero` or a `Heading` of `size: "display"`, in six words or fewer.',
      '- Fill one `Card` with `tone: "primary"`; a second one on the same screen takes its force away.',
      '- Break the page with a `Section` of `variant: "band"`, which takes the accent colour.',
      '- Keep cards few and large: shadows need room, so use a `Grid` with `gap: "lg"`.',
    ),
  },
  console: {
    pageWidth: 'wide',
    fonts: fonts('inter', 'inter'),
    appearance: 'dark',
    moods: ['professional', 'bold'],
    summary:
      'Dense panels for people who stay all day: flat surfaces with hairline borders and a faint raise, small titles, figures and badges in monospace, compact controls with crisp focus rings, tables with a raised head.',
    tone: 'Precise and quick, an instrument for experts at work.',
    clashesWith: 'casual, warm or story-led products',
    compose: lines(
      'console: packs flat hairline panels tightly and sets figures and badges in monospace.',
      '- Prefer a `Table` with `density: "compact"` to lists of cards, and give rows `rowActions`.',
      '- Put a strip of four `Stat` nodes above the data; they stay small, so more of them fit.',
      '- Show states as a `Badge` in every row, with the same variant for the same state everywhere.',
      '- Keep the toolbar to one `Row` with `fit: "content"`: search, filter, then the primary `Button`.',
    ),
  },
  bento: {
    pageWidth: 'default',
    fonts: fonts('inter', 'jakarta'),
    moods: ['vibrant', 'professional'],
    summary:
      'A tray of large rounded tiles on a muted ground: no borders, generous padding, very heavy numbers, the first tile of a grid grows to a feature, the primary tile is filled with colour, buttons and tabs are pills.',
    tone: 'Upbeat and modern, a lot at a glance and all of it tidy.',
    clashesWith: 'sober, text-heavy or slow-reading apps',
    compose: lines(
      'bento: lays borderless rounded tiles on a muted page and enlarges the first tile of a grid.',
      '- Put the most important `Card` or `Stat` first in a `Grid` with three or four columns; it spans two columns and two rows.',
      '- In a `Grid` with two columns use an odd number of children, so that the first one fills the width.',
      '- Fill one tile with `tone: "primary"` and keep the texts in tiles to a line or two.',
      '- Mix kinds: a `Stat`, a `Chart`, a short `List`, an image.',
    ),
  },
  notebook: {
    pageWidth: 'narrow',
    fonts: fonts('nunito', 'lora'),
    appearance: 'light',
    moods: ['soft', 'vibrant'],
    summary:
      'Pages of a paper notebook: dot grid behind everything, dashed ink frames, cards held by strips of tape, taped or highlighted section titles, a wavy line under the main heading, inputs written on a dashed line.',
    tone: 'Personal and handmade, thoughts that are still growing.',
    clashesWith: 'formal, corporate or high-stakes use',
    compose: lines(
      'notebook: draws a dot grid, dashed ink frames and strips of tape that hold the cards.',
      '- Give the page one `Heading` of `level: 1`; it gets the wavy underline.',
      '- Pin single thoughts as `Card` nodes in a `List` with `layout: "masonry"`.',
      '- Use `Section` with `variant: "plain"` for running notes, whose titles are highlighted.',
      '- Mark the entry of today with a `Card` of `tone: "primary"`, which hangs slightly tilted.',
    ),
  },
  terminal: {
    pageWidth: 'default',
    appearance: 'dark',
    moods: ['bold', 'vibrant'],
    summary:
      'Everything in monospace on square dashed frames: headings follow a prompt and end in a blinking block cursor, section titles start with two hashes, buttons and badges stand in square brackets, figures glow in the primary colour.',
    tone: 'Dry and clever, a wink at people who live in a shell.',
    clashesWith: 'mainstream, elegant or gentle products',
    compose: lines(
      'terminal: sets every text in monospace and adds prompts, brackets and a cursor by itself.',
      '- Write titles in lower case without ornaments of your own; the prompt and the hashes are drawn for you.',
      '- Show output in a `CodeBlock` and states as a `Badge`; both read like a log.',
      '- Lead with one `Heading` of `level: 1`, which carries the cursor, and keep labels to a word.',
    ),
  },
  marketplace: {
    pageWidth: 'wide',
    fonts: fonts('jakarta', 'jakarta'),
    appearance: 'light',
    moods: ['vibrant', 'professional'],
    summary:
      'Pictures sell: cards have no frame, only a large rounded cover with a title and a quiet line below, and lift a little under the pointer; search fields are pills on a soft shadow, buttons and badges are pills, sections have no box.',
    tone: 'Inviting and easy, made for looking around and choosing.',
    clashesWith: 'technical, dense or text-heavy tools',
    compose: lines(
      'marketplace: removes the frames of cards, so that their covers make the page.',
      '- Give every `Card` an `image` and keep its title and description to one line each.',
      '- Put a `TextInput` with `size: "lg"` and `icon: "search"` at the top, chips of categories below it.',
      '- Lay offers out as a `List` with `columns: 4`, and single shelves with `layout: "rail"`.',
      '- Frame a promotion with a `Section` of `variant: "band"`.',
    ),
  },
  fresh: {
    pageWidth: 'default',
    fonts: fonts('inter', 'manrope'),
    appearance: 'light',
    moods: ['vibrant', 'soft'],
    summary:
      'Bright and airy: muted rounded sections, white cards with a fine border, strong headings, a large lead figure, bold pill buttons, rounded inputs with a clear focus ring, list items separated by hairlines.',
    tone: 'Clear and encouraging, it makes chores feel done already.',
    clashesWith: 'moody, dramatic or dense products',
    compose: lines(
      'fresh: sets white cards and rounded muted sections on a bright page with strong headings.',
      '- Show the number people came for as a `Stat` with `size: "lg"` at the very top.',
      '- Put the next step right below it as a `Button` with `size: "lg"`.',
      '- List entries in a `List` of plain `Row` nodes; hairlines between them come by themselves.',
    ),
  },
  exhibit: {
    pageWidth: 'wide',
    fonts: fonts('inter', 'inter'),
    moods: ['professional', 'soft'],
    summary:
      'A white room for the work: no frames at all, wide gaps, light headings, tiny tracked captions in grey, images with almost square corners, outlined buttons that fill under the pointer, inputs that are just a line.',
    tone: 'Silent and assured, the work speaks and the page listens.',
    clashesWith: 'busy, loud or data-dense products',
    compose: lines(
      'exhibit: takes away every frame and shrinks section titles to grey captions.',
      '- Let images lead: a `List` with `layout: "masonry"`, or single `Image` nodes at full width.',
      '- Write captions, not paragraphs; a `Text` of `variant: "muted"` under a picture is enough.',
      '- One `Button` on a page. Everything else is a `Link`.',
    ),
  },
  luxe: {
    pageWidth: 'default',
    fonts: fonts('manrope', 'playfair'),
    moods: ['bold', 'soft', 'professional'],
    summary:
      'Invitation-card elegance: centred section titles between hairlines, square cards with a fine tinted border, a double frame around the chosen one, high-contrast serif headings at light weight, tracked capitals on slim buttons.',
    tone: 'Refined and unhurried, with an eye for the occasion.',
    clashesWith: 'casual, loud, cute or data-dense apps',
    compose: lines(
      'luxe: centres section titles between hairlines and sets headings in a light display serif.',
      '- Open with a `Hero` with `background: "mesh"`; it turns into a double-framed card.',
      '- Keep section titles to one or two words, since they are set in widely tracked capitals.',
      '- Single out one offer with a `Card` of `tone: "primary"`, which gets the double frame.',
      '- Separate courses or chapters with a `Divider`; it carries a small diamond.',
    ),
  },
  playful: {
    pageWidth: 'default',
    fonts: fonts('nunito', 'nunito'),
    appearance: 'light',
    moods: ['vibrant', 'soft'],
    summary:
      'Toy-like and chunky: thick tinted outlines with a heavier lower edge, section titles on coloured pills, figures on tiles that change colour from one to the next, buttons with a solid rim that drop when pressed.',
    tone: 'Cheerful and forgiving, every tap feels like a small win.',
    clashesWith: 'serious, luxurious or data-dense apps',
    compose: lines(
      'playful: draws thick outlined tiles and buttons that can be pressed down.',
      '- Put three or more `Stat` nodes into one `Grid`; they take turns in three colours.',
      '- Show progress often with a `Progress`, which is drawn thick and round.',
      '- Use a `Hero` with `background: "mesh"` and an `eyebrow`; it gets a tilted sticker and two balloons.',
      '- Speak in short, warm sentences and give the main `Button` `size: "lg"`.',
    ),
  },
  calm: {
    pageWidth: 'default',
    fonts: fonts('manrope', 'manrope'),
    appearance: 'light',
    moods: ['professional', 'soft'],
    summary:
      'Quiet software for every day: white surfaces with fine borders on a faintly grey ground, barely any shadow, small coloured dots beside figures and badges, a segmented control for tabs, slim progress bars.',
    tone: 'Composed and dependable, nothing asks for attention twice.',
    clashesWith: 'loud, playful, dramatic or retro brands',
    compose: lines(
      'calm: lays white surfaces with fine borders on a soft grey page and marks states with small dots.',
      '- Switch views with `Tabs`, which become a segmented control.',
      '- Show states with a `Badge` in each row; its dot carries the colour, so the text can stay short.',
      '- Keep to one `Card` of `tone: "primary"`, for the thing to do next.',
    ),
  },
  zen: {
    pageWidth: 'narrow',
    fonts: fonts('inter', 'lora'),
    appearance: 'light',
    moods: ['professional', 'soft'],
    summary:
      'Paper, ink and one red seal: square hairline frames with wide gaps, tall line spacing, tracked serif titles behind a short ink bar, a small square in the seal colour on what matters, thin progress lines.',
    tone: 'Still and attentive, one breath and one thing at a time.',
    clashesWith: 'loud, energetic or high-tech products',
    compose: lines(
      'zen: sets text with tall lines on paper and marks only what matters with a small seal.',
      '- One thought for each `Section`, and at most four sections on a page.',
      '- Put the seal where it belongs with a single `Card` of `tone: "primary"`.',
      '- Prefer `Text` and `Heading` to cards, and leave out what could be left out.',
    ),
  },
  pixel: {
    pageWidth: 'default',
    moods: ['vibrant', 'bold'],
    summary:
      'An eight-bit game screen: stepped pixel frames with hard shadows, titles sitting on the edge of their box, monospace capitals with coloured shadows, notched buttons with a bevel, striped progress bars.',
    tone: 'Nostalgic and mischievous, insert a coin to go on.',
    clashesWith: 'elegant, calm, corporate or sensitive uses',
    compose: lines(
      'pixel: frames everything in stepped pixels and sets headings in monospace capitals.',
      '- Box each area in a `Section` with a short title, which sits on the upper edge of the frame.',
      '- Show scores as `Stat` nodes and lives or levels as a `Progress`, which is drawn in stripes.',
      '- Start with a `Heading` of `size: "display"` and one `Button` of `size: "lg"`.',
    ),
  },
  sporty: {
    pageWidth: 'default',
    fonts: fonts('inter', 'jakarta'),
    moods: ['bold', 'vibrant'],
    summary:
      'Match day in type: heavy slanted capitals, cards with a corner cut away, figures behind a thick coloured bar, buttons and badges as parallelograms, table heads and key figures on solid dark, diagonal stripes as accents.',
    tone: 'Driven and direct, it counts and it wants more.',
    clashesWith: 'calm, gentle, elegant or bookish apps',
    compose: lines(
      'sporty: slants headings, cuts corners off cards and puts key figures on solid ink.',
      '- Lead with numbers: a `Grid` of `Stat` nodes, the record among them with `size: "lg"`.',
      '- Rank things in a `Table`; its dark head makes it a league table.',
      '- Use a `Hero` with `background: "mesh"` for the next event, and verbs on every `Button`.',
    ),
  },
  broadsheet: {
    pageWidth: 'default',
    fonts: fonts('lora', 'playfair'),
    appearance: 'light',
    moods: ['professional', 'bold'],
    summary:
      'The front page of a newspaper: heavy rules over sections, justified serif text, cards as columns between thin lines, a double rule around the lead, captions in tracked sans capitals, figures in boxes under an inverted strip.',
    tone: 'Authoritative and wordy, with everything in its column.',
    clashesWith: 'airy, playful, minimal or soft products',
    compose: lines(
      'broadsheet: rules the page like newsprint and turns cards into columns.',
      '- Set the headline as a `Heading` of `size: "display"`; it stands between a thick and a thin rule.',
      '- Place stories as `Card` nodes in a `Grid` with three columns; thin lines run between them.',
      '- Give the lead story a `Card` of `tone: "primary"`, and the box beside it a `Section` of `variant: "band"`.',
      '- Write real paragraphs as `Text` inside a `Section`; they are justified and hyphenated.',
    ),
  },
  bauhaus: {
    pageWidth: 'default',
    fonts: fonts('jakarta', 'space-grotesk'),
    moods: ['bold', 'vibrant'],
    summary:
      'Circle, square and triangle: square dark frames, three shapes before every section title, figures on tiles with large geometry that take turns in colour, a bar of three bands under the heading, buttons as solid blocks.',
    tone: 'Constructive and lively, form that explains itself.',
    clashesWith: 'soft, cozy, ornate or traditional themes',
    compose: lines(
      'bauhaus: composes square tiles with circles, triangles and bars in the colours of the theme.',
      '- Put three `Stat` nodes into one `Grid`; each gets a colour and a shape of its own.',
      '- Open with a `Hero` with `background: "mesh"`, which draws a large circle and a triangle.',
      '- Use one `Card` of `tone: "primary"` for the main offer, and a `Divider` between the parts.',
    ),
  },
};
