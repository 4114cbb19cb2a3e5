import { type CSSProperties, type ReactNode, useId, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { RichText } from '#app-renderer/markdown/lazy-markdown.tsx';
import { SmallTabs } from '#app-renderer/widgets/small-tabs.tsx';
import { WritingArea } from '#platform/ui-kit/controls/writing-area.tsx';
import { fallbackName, LABEL_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';
import { prefixLine, type Selected, type TextEdit, wrapSelection } from './markdown-edits.ts';

const TOOLS = [
  { glyph: 'B', title: 'bold', edit: selected => wrapSelection(selected, '**') },
  { glyph: 'I', title: 'italic', edit: selected => wrapSelection(selected, '*') },
  { glyph: '•', title: 'listItem', edit: selected => prefixLine(selected, '- ') },
  { glyph: 'H', title: 'heading', edit: selected => prefixLine(selected, '## ') },
  { glyph: '‹›', title: 'code', edit: selected => wrapSelection(selected, '`') },
] as const satisfies readonly { glyph: string; title: string; edit: (selected: Selected) => TextEdit }[];

export function RichTextEditorComponent(props: ComponentRendererProps<'RichTextEditor'>): ReactNode {
  const { label, placeholder, rows = 6 } = props.node;
  const t = useTranslations('runtime.richText');
  const [text, change] = useInput(props, INPUT_VALUES.RichTextEditor);
  const [mode, setMode] = useState<'write' | 'preview'>('write');
  const area = useRef<HTMLTextAreaElement>(null);
  const id = useId();

  const apply = (edit: (selected: Selected) => TextEdit) => {
    const writing = area.current;
    if (!writing) return;
    // Not `text`, whose offsets differ if it has CRLF line breaks: a textarea holds LF only.
    const selected = { text: writing.value, start: writing.selectionStart, end: writing.selectionEnd };
    const { start, end, replacement, caret } = edit(selected);
    writing.focus();
    writing.setSelectionRange(start, end);
    // `insertText` keeps the native undo history, which setting `value` would clear.
    document.execCommand('insertText', false, replacement);
    writing.setSelectionRange(caret, caret);
  };

  return (
    <div className="kivo-rich-text flex flex-col gap-1.5">
      {label && (
        <label htmlFor={id} className={`kivo-label ${LABEL_CLASS}`}>
          {props.interpolate(label)}
        </label>
      )}
      <div className="kivo-rich-text-frame overflow-hidden rounded-md border border-input bg-background">
        <div className="flex flex-wrap items-center justify-between gap-x-2 gap-y-1 border-border border-b bg-muted/40 px-1.5 py-1">
          <div role="toolbar" aria-controls={id} className="flex gap-0.5">
            {TOOLS.map(({ glyph, title, edit }) => (
              <button
                key={title}
                type="button"
                title={t(title)}
                aria-label={t(title)}
                // Keep the focus and the selection in the textarea.
                onMouseDown={event => event.preventDefault()}
                onClick={() => apply(edit)}
                className="h-7 min-w-7 rounded px-1.5 font-medium text-foreground text-xs hover:bg-muted"
              >
                {glyph}
              </button>
            ))}
          </div>
          <SmallTabs tabs={{ write: t('write'), preview: t('preview') }} chosen={mode} onChoose={setMode} />
        </div>
        {mode === 'write' ? (
          <WritingArea
            area={area}
            id={id}
            aria-label={fallbackName(props)}
            rows={rows}
            text={text}
            placeholder={placeholder}
            onWrite={change}
            className="block w-full resize-y bg-transparent px-3 py-2 text-foreground text-sm -outline-offset-2 placeholder:text-muted-foreground"
          />
        ) : (
          <div
            // As tall as the text area, so that what follows stays in place.
            style={{ '--rows': rows } as CSSProperties}
            className="min-h-[max(6rem,calc(var(--rows)*1lh+1rem))] px-3 py-2 text-foreground text-sm"
          >
            {text ? <RichText text={text} /> : <p className="text-muted-foreground">{t('empty')}</p>}
          </div>
        )}
      </div>
    </div>
  );
}
