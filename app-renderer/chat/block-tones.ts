// Class names of the transcript block views, which appear both inside apps and in the Builder chat.

/** "app" uses the running app's theme, "shell" the host's own colours. */
export type BlockVariant = 'app' | 'shell';

/**
 * Each key is one part of the question block. `option` and `optionPicked` are alternatives, as are
 * `mark` and `markPicked`, so each of them must bring its own border colour; `optionFocus` is
 * added to either. Tailwind finds class names by scanning the source text, so write them out whole
 * rather than joining pieces.
 */
const APP_QUESTION_TONE = {
  width: 'max-w-[85%]',
  card: 'border-border bg-background',
  divider: 'divide-border',
  header: 'bg-muted text-muted-foreground',
  question: 'text-foreground',
  option: 'border-border/70 hover:bg-muted/50',
  optionPicked: 'border-primary bg-primary/6',
  optionFocus: 'has-focus-visible:ring-2 has-focus-visible:ring-ring/25',
  label: 'text-foreground',
  description: 'text-muted-foreground',
  mark: 'border-input bg-background',
  markPicked: 'border-primary bg-primary text-primary-foreground',
  input: 'border-input bg-background placeholder:text-muted-foreground/60 focus:ring-2 focus:ring-ring/25',
  submit: 'bg-primary text-primary-foreground hover:opacity-90',
  answeredIcon: 'bg-primary/10 text-primary',
  answeredQuestion: 'text-muted-foreground',
  answeredAnswer: 'text-foreground',
  error: 'text-destructive',
};

/**
 * Taken from the app tones, so a key added there must also be added to the shell tones before the
 * code compiles. The values are plain strings, which leaves the shell free to use other classes.
 */
export type QuestionTone = Readonly<typeof APP_QUESTION_TONE>;

/**
 * `QuestionBlock` picks one entry by its variant and passes it down, so the parts below it never
 * need to know which variant they are in. The Record type demands an entry for each variant.
 */
export const QUESTION_BLOCK_TONES: Readonly<Record<BlockVariant, QuestionTone>> = {
  app: APP_QUESTION_TONE,
  shell: {
    width: 'max-w-[86%]',
    card: 'border-shell-border bg-shell-surface',
    divider: 'divide-shell-border',
    header: 'bg-shell-accent-soft text-shell-accent-text',
    question: 'text-shell-fg',
    option: 'border-shell-border hover:bg-shell-subtle/60',
    optionPicked: 'border-shell-accent bg-shell-accent-soft/60',
    optionFocus: 'has-focus-visible:shadow-shell-focus',
    label: 'text-shell-fg',
    description: 'text-shell-muted',
    mark: 'border-shell-border-strong bg-shell-surface',
    markPicked: 'border-shell-accent bg-shell-accent text-white',
    input:
      'border-shell-border bg-shell-surface placeholder:text-shell-faint focus:border-shell-accent focus:shadow-shell-focus',
    submit: 'bg-shell-accent text-white hover:bg-shell-accent-hover',
    answeredIcon: 'bg-shell-accent-soft text-shell-accent',
    answeredQuestion: 'text-shell-muted',
    answeredAnswer: 'text-shell-fg',
    error: 'text-shell-danger',
  },
};

/**
 * Here the keys are spelled out, and both variants must supply exactly these five.
 */
type ThinkingTone = Readonly<Record<'box' | 'bright' | 'ghost' | 'meta' | 'cursor', string>>;

/**
 * The two variants mirror each other in the strength of the text: `bright` stands out most and
 * `ghost` is the faintest. The cursor differs in kind: it takes the half-transparent text colour
 * in an app, but the accent colour in the shell.
 */
export const THINKING_BLOCK_TONES: Readonly<Record<BlockVariant, ThinkingTone>> = {
  app: {
    box: 'border-border/60 bg-muted/30 text-muted-foreground',
    bright: 'text-foreground/70',
    ghost: 'text-muted-foreground/40',
    meta: 'text-muted-foreground/70',
    cursor: 'bg-foreground/50',
  },
  shell: {
    box: 'border-shell-border/60 bg-shell-subtle/30 text-shell-muted',
    bright: 'text-shell-fg/70',
    ghost: 'text-shell-faint/50',
    meta: 'text-shell-faint/70',
    cursor: 'bg-shell-accent',
  },
};
