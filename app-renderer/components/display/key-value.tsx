import type { ReactNode } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { formatFieldValue, readableName } from '#app-renderer/values/format-field-value.ts';
import { NoDataText, ReloadError } from '#app-renderer/widgets/no-data-text.tsx';
import { isPlainRecord, ownField } from '#base/records.ts';
import { isRowAuditKey } from '#platform/dsl/document/data.ts';
import { interpolate } from '#platform/dsl/expression/templates.ts';

const BOX = 'rounded-lg border border-border';

export function KeyValueComponent({ node, evalCtx }: ComponentRendererProps<'KeyValue'>): ReactNode {
  const t = useTranslations('runtime');
  const record = interpolate(node.source, evalCtx);
  if (!isPlainRecord(record)) {
    return (
      <NoDataText source={node.source} evalCtx={evalCtx} className={`${BOX} px-4 py-3 text-muted-foreground text-sm`}>
        {t('noRecord')}
      </NoDataText>
    );
  }
  const vertical = node.layout === 'vertical';
  const allFields = () =>
    Object.keys(record)
      .filter(key => !isRowAuditKey(key))
      .map(field => ({ field, label: undefined, format: undefined }));
  const fields = node.fields?.length ? node.fields : allFields();
  return (
    <>
      <ReloadError source={node.source} evalCtx={evalCtx} />
      <dl className={`${BOX} divide-y divide-border text-sm empty:hidden`}>
        {fields.map(({ field, label = readableName(field), format }) => (
          <div
            key={field}
            className={`px-4 py-2.5 ${vertical ? 'flex flex-col gap-0.5' : 'grid grid-cols-[min(10rem,40%)_minmax(0,1fr)] items-baseline gap-3'}`}
          >
            <dt className={`text-muted-foreground ${vertical ? 'text-xs' : ''}`}>{label}</dt>
            <dd className="whitespace-pre-wrap text-foreground">{formatFieldValue(ownField(record, field), format)}</dd>
          </div>
        ))}
      </dl>
    </>
  );
}
