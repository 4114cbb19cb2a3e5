/*
 * Takes files by drop or from a file picker and passes their descriptions to the `onDrop` actions.
 * Each file is described by its local path if the transport can give one, and is uploaded
 * otherwise. Progress and the last outcome, a count or an error, are shown inside the button,
 * which opens the picker only while nothing is being processed.
 */
import { type ReactNode, useState } from 'react';
import { useTranslations } from 'use-intl';
import type { ComponentRendererProps } from '#app-renderer/context/component-props.ts';
import { useFileInput } from '#app-renderer/widgets/use-file-input.tsx';
import { type RuntimeInfo, useRuntime } from '#platform/runtime/react/runtime-hooks.ts';
import { failureOf } from '#platform/runtime/transport/failure.ts';
import { IconGlyph } from '#platform/ui-kit/icons/icon-glyph.tsx';

export function DropZoneComponent(props: ComponentRendererProps<'DropZone'>): ReactNode {
  const { node, evalCtx, dispatch, interpolate } = props;
  const { label, hint, accept, multiple = true, onDrop } = node;
  const t = useTranslations('runtime.dropZone');
  const runtime = useRuntime();
  // A count, because a second drop is handled while the first is still working.
  const [running, setRunning] = useState(0);
  // Cleared at the start of each batch, so an old error does not stand beside new progress.
  const [outcome, setOutcome] = useState<{ count: number } | { error: string }>();
  const working = running > 0;

  const onFiles = async (chosen: readonly File[]) => {
    setOutcome(undefined);
    setRunning(count => count + 1);
    try {
      const files: DroppedFile[] = [];
      // Files are handled one at a time, so the first failure ends the batch. If the second of
      // three is refused, the third is never sent and `onDrop` is not dispatched, though the first
      // is already uploaded.
      for (const file of chosen) files.push(await describeFile(file, runtime));
      // Files without a path add nothing, so `paths` can be shorter than `files` and their indexes
      // need not match.
      const paths = files.flatMap(file => file.path ?? []);
      // The count becomes visible only after the dispatch has settled, because the working text
      // takes precedence. If the dispatch rejects, the error replaces the count.
      setOutcome({ count: files.length });
      await dispatch(onDrop, { ...evalCtx, this: { files, paths, count: files.length } });
    } catch (error) {
      const { code, message } = failureOf(error);
      // An empty message falls back to a general text, so a failure never shows as a blank line.
      setOutcome({ error: code === 'storage_cap_exceeded' ? t('storageFull') : message || t('failed') });
    } finally {
      // Runs after success and failure alike; otherwise one failed batch would leave the zone busy
      // and its picker blocked.
      setRunning(count => count - 1);
    }
  };
  const { picker, openPicker, dropProps, draggingOver } = useFileInput({ accept, multiple, onFiles });

  return (
    <>
      <button
        type="button"
        data-kivo-drop-zone=""
        aria-busy={working || undefined}
        onClick={() => working || openPicker()}
        {...dropProps}
        // Children ignore the pointer, or entering one would fire `dragleave`.
        className={`flex w-full flex-col items-center gap-1 rounded-lg border-2 border-dashed px-4 py-6 text-center *:pointer-events-none *:max-w-full aria-busy:opacity-60 ${draggingOver ? 'border-primary bg-primary/5' : 'bg-muted/30'}`}
      >
        <IconGlyph name="upload" size={22} className={draggingOver ? 'text-primary' : 'text-muted-foreground'} />
        <span className="font-medium text-sm">{label ? interpolate(label) : t('label')}</span>
        <span className="text-muted-foreground text-xs">{hint ? interpolate(hint) : t('hint')}</span>
        <span aria-live="polite" className="flex flex-col text-muted-foreground text-xs">
          {working ? t('working') : outcome && 'count' in outcome && t('received', outcome)}
          {outcome && 'error' in outcome && <span className="text-destructive">{outcome.error}</span>}
        </span>
      </button>
      {picker}
    </>
  );
}

/** Has either a local `path` or the `id` of its uploaded copy. */
interface DroppedFile {
  readonly name: string;
  readonly size: number;
  /**
   * Null when the browser reports an empty type for a local file.
   */
  readonly type: string | null;
  readonly path?: string;
  readonly id?: string;
}

async function describeFile(file: File, { appId, transport }: RuntimeInfo): Promise<DroppedFile> {
  // A transport without `pathForFile`, or one that gives no path for this file, leads to the
  // upload below.
  const path = transport.pathForFile?.(file, { appId });
  if (path) return { name: file.name, size: file.size, type: file.type || null, path };
  // Name, size and type are taken from the upload's response, not from the local file, so they
  // describe the stored copy.
  const { id, name, size, mimeType } = await transport.uploadFile({ appId, file });
  return { name, size, type: mimeType, id };
}
