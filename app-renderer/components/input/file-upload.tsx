import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useFileInput } from '#app-renderer/widgets/use-file-input.tsx';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import { useBusy } from '#platform/ui-kit/hooks/use-busy.ts';

export function FileUploadComponent(props: ComponentRendererProps<'FileUpload'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const { label, accept, multiple, onChange } = node;
  const t = useTranslations('runtime.fileUpload');
  const { appId, transport } = useRuntime();
  const [uploading, run] = useBusy();
  const [outcome, setOutcome] = useState<{ failed: boolean; text: string }>();
  const { picker, openPicker, dropProps, draggingOver } = useFileInput({
    accept,
    multiple,
    refusesDrops: uploading,
    onFiles: files => run(() => uploadInOrder(files)),
  });

  async function uploadInOrder(files: readonly File[]): Promise<void> {
    try {
      for (const file of files) {
        const { id, name, size, mimeType: type } = await transport.uploadFile({ appId, file });
        await dispatch(onChange, { ...evalCtx, this: { id, name, size, type } });
        setOutcome({ failed: false, text: t('uploaded', { filename: file.name }) });
      }
    } catch (error) {
      const { code, message, status = 0 } = failureOf(error);
      const text = code === 'storage_cap_exceeded' ? t('storageFull') : message || t('uploadFailed', { status });
      setOutcome({ failed: true, text });
    }
  }

  return (
    <div
      {...dropProps}
      className={`rounded-lg border border-dashed p-6 text-center ${draggingOver ? 'border-primary bg-primary/5' : 'border-input bg-background'} ${uploading ? 'opacity-70' : ''}`}
    >
      <p className="mb-3 text-muted-foreground text-sm">{label ? interpolate(label) : t('dropOrClick')}</p>
      <button
        type="button"
        // `disabled` would take the focus off the button.
        aria-disabled={uploading || undefined}
        onClick={() => uploading || openPicker()}
        className="kivo-button kivo-button--secondary h-9 rounded-md bg-secondary px-4 font-medium text-secondary-foreground text-sm hover:bg-secondary/80 aria-disabled:opacity-50"
      >
        {t(uploading ? 'uploading' : 'chooseFile')}
      </button>
      {picker}
      <p
        role="status"
        className={`not-empty:mt-2 text-xs ${outcome?.failed ? 'text-destructive' : 'text-muted-foreground'}`}
      >
        {!uploading && outcome?.text}
      </p>
    </div>
  );
}
