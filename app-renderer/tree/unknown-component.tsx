import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { UNKNOWN_COMPONENT_TYPE } from '#platform/dsl/components/node.ts';
import type { ComponentRendererProps } from '../context/component-props.ts';
import { renderChildren } from '../widgets/render-children.tsx';

/** The placeholder for a node that needs a newer host. Its children still render. */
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
      {renderChildren(children, renderChild)}
    </div>
  );
}
