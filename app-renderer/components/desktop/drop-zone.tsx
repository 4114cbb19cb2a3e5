import { type ReactNode, useRef, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { type RuntimeInfo, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';

export function DropZoneComponent(props: ComponentRendererProps<'DropZone'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const { label, hint, accept, multiple = true, onDrop } = node;
  const t = useTranslations('runtime.dropZone');
  const runtime = useRuntime();
  const picker = useRef<HTMLInputElement>(null);
  const [dragging, setDragging] = useState(false);
  // A count, because a second drop is handled while the first is still working.
  const [running, setRunning] = useState(0);
  const [outcome, setOutcome] = useState<{ count: number } | { error: string }>();
  const working = running > 0;

  const handle = async (list: FileList | null) => {
    const chosen = [...(list ?? [])].slice(0, multiple ? undefined : 1);
    if (chosen.length === 0) return;
    setOutcome(undefined);
    setRunning(count => count + 1);
    try {
      const files: DroppedFile[] = [];
      for (const file of chosen) files.push(await describeFile(file, runtime));
      const paths = files.flatMap(file => file.path ?? []);
      setOutcome({ count: files.length });
      await dispatch(onDrop, { ...evalCtx, this: { files, paths, count: files.length } });
    } catch (error) {
      const { code, message } = failureOf(error);
      setOutcome({ error: code === 'storage_cap_exceeded' ? t('storageFull') : message || t('failed') });
    } finally {
      setRunning(count => count - 1);
      // Otherwise picking the same file again fires no `change`.
      if (picker.current) picker.current.value = '';
    }
  };

  return (
    <>
      <button
        type="button"
        data-kivo-drop-zone=""
        aria-busy={working || undefined}
        onClick={() => working || picker.current?.click()}
        onDragOver={event => {
          event.preventDefault();
          event.dataTransfer.dropEffect = 'copy';
          setDragging(true);
        }}
        onDragLeave={() => setDragging(false)}
        onDrop={event => {
          event.preventDefault();
          setDragging(false);
          void handle(event.dataTransfer.files);
        }}
        // Children ignore the pointer, or entering one would fire `dragleave`.
        className={`flex w-full flex-col items-center gap-1 rounded-lg border-2 border-dashed px-4 py-6 text-center *:pointer-events-none *:max-w-full aria-busy:opacity-60 ${dragging ? 'border-primary bg-primary/5' : 'bg-muted/30'}`}
      >
        <IconGlyph name="upload" size={22} className={dragging ? 'text-primary' : 'text-muted-foreground'} />
        <span className="font-medium text-sm">{label ? interpolate(label) : t('label')}</span>
        <span className="text-muted-foreground text-xs">{hint ? interpolate(hint) : t('hint')}</span>
        <span aria-live="polite" className="flex flex-col text-muted-foreground text-xs">
          {working ? t('working') : outcome && 'count' in outcome && t('received', outcome)}
          {outcome && 'error' in outcome && <span className="text-destructive">{outcome.error}</span>}
        </span>
      </button>
      <input
        ref={picker}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        onChange={event => void handle(event.target.files)}
      />
    </>
  );
}

/** Has either a local `path` or the `id` of its uploaded copy. */
interface DroppedFile {
  readonly name: string;
  readonly size: number;
  readonly type: string | null;
  readonly path?: string;
  readonly id?: string;
}

async function describeFile(file: File, { appId, transport }: RuntimeInfo): Promise<DroppedFile> {
  const path = transport.pathForFile?.(file, { appId });
  if (path) return { name: file.name, size: file.size, type: file.type || null, path };
  const { id, name, size, mimeType } = await transport.uploadFile({ appId, file });
  return { name, size, type: mimeType, id };
}
