import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { UNKNOWN_COMPONENT_TYPE } from '#platform/dsl/components/node.ts';
import type { ComponentRendererProps } from '../context/component-props.ts';
import { drawChildren } from '../widgets/draw-children.tsx';

/** Stands where the app needs a newer host, around what this one can still draw. */
export function UnknownComponentPlaceholder({
  node,
  renderChild,
}: ComponentRendererProps<typeof UNKNOWN_COMPONENT_TYPE>): ReactNode {
  const { originalType: type, reason, children } = node;
  const t = useTranslations('runtime.unknownComponent');
  return (
    <div className="flex flex-col gap-4">
      <div
        role="note"
        data-kivo-unknown-type={type}
        className="rounded-lg border border-dashed border-border bg-muted/50 px-4 py-3 text-muted-foreground text-sm"
      >
        <p className="font-medium">{t('title')}</p>
        <p>{t(reason === 'props' ? 'propsHint' : 'typeHint', { type })}</p>
      </div>
      {drawChildren(children, renderChild)}
    </div>
  );
}
