import type { ReactNode } from 'react';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';
import { FIELD_CLASS, Field, INPUT_CLASS } from './field.tsx';
import { INPUT_VALUES, useInput } from './input-values.ts';

export function TextInputComponent(props: ComponentRendererProps<'TextInput'>): ReactNode {
  const { icon, size, placeholder } = props.node;
  const [value, change] = useInput(props, INPUT_VALUES.TextInput);
  const large = size === 'lg';
  const classes = large ? `${FIELD_CLASS} kivo-input--lg h-12 px-4 text-base` : INPUT_CLASS;
  const inset = large ? 'pl-12' : 'pl-9';
  return (
    <Field {...props}>
      {naming => {
        const control = (
          <input
            {...naming}
            type="text"
            value={value}
            placeholder={placeholder}
            onChange={event => change(event.target.value)}
            className={`${classes} ${icon ? `kivo-input--icon ${inset}` : ''}`}
          />
        );
        if (!icon && !large) return control;
        return (
          <div className="relative">
            <IconGlyph
              name={icon}
              size={large ? 20 : 16}
              className={`pointer-events-none absolute top-1/2 -translate-y-1/2 text-muted-foreground ${large ? 'left-4' : 'left-3'}`}
            />
            {control}
          </div>
        );
      }}
    </Field>
  );
}
