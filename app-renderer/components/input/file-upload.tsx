import { type DragEvent, type ReactNode, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useBusy } from '#app-renderer/context/use-busy.ts';
import { useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';

export function FileUploadComponent(props: ComponentRendererProps<'FileUpload'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const { label, accept, multiple, onChange } = node;
  const t = useTranslations('runtime.fileUpload');
  const { appId, transport } = useRuntime();
  const picker = useRef<HTMLInputElement>(null);
  const [uploading, run] = useBusy();
  const [outcome, setOutcome] = useState<{ failed: boolean; text: string }>();
  const [draggingOver, setDraggingOver] = useState(false);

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

  const pick = (picked: FileList | null) => {
    const files = [...(picked ?? [])].slice(0, multiple ? undefined : 1);
    if (files.length > 0) run(() => uploadInOrder(files));
  };
  const acceptDrag = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = uploading ? 'none' : 'copy';
    setDraggingOver(!uploading);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button inside is the keyboard's way to pick files
    <div
      onDragOver={acceptDrag}
      onDragLeave={() => setDraggingOver(false)}
      onDrop={event => {
        event.preventDefault();
        setDraggingOver(false);
        pick(event.dataTransfer.files);
      }}
      className={`rounded-lg border border-dashed p-6 text-center ${draggingOver ? 'border-primary bg-primary/5' : 'border-input bg-background'} ${uploading ? 'opacity-70' : ''}`}
    >
      <p className="mb-3 text-muted-foreground text-sm">{label ? interpolate(label) : t('dropOrClick')}</p>
      <button
        type="button"
        // `disabled` would take the focus off the button.
        aria-disabled={uploading || undefined}
        onClick={() => uploading || picker.current?.click()}
        className="h-9 rounded-md bg-secondary px-4 font-medium text-secondary-foreground text-sm hover:bg-secondary/80 aria-disabled:opacity-50"
      >
        {t(uploading ? 'uploading' : 'chooseFile')}
      </button>
      <input
        ref={picker}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        onChange={({ target }) => {
          pick(target.files);
          // Otherwise picking the same file again fires no change event.
          target.value = '';
        }}
      />
      <p
        role="status"
        className={`not-empty:mt-2 text-xs ${outcome?.failed ? 'text-destructive' : 'text-muted-foreground'}`}
      >
        {!uploading && outcome?.text}
      </p>
    </div>
  );
}
