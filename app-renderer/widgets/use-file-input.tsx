import { type DOMAttributes, type ReactNode, useRef, useState } from 'react';

interface FileInputOptions {
  /** The picker's filter. */
  readonly accept: string | undefined;
  /** Without it only the first file of a drop is taken. */
  readonly multiple: boolean | undefined;
  readonly refusesDrops?: boolean | undefined;
  /** Called with at least one file. */
  readonly onFiles: (files: readonly File[]) => void;
}

interface FileInput {
  /** The hidden `<input>`, which the caller must render. */
  readonly picker: ReactNode;
  openPicker(): void;
  /** For the element that takes drops. */
  readonly dropProps: Pick<DOMAttributes<HTMLElement>, 'onDragOver' | 'onDragLeave' | 'onDrop'>;
  readonly draggingOver: boolean;
}

/** Takes files from the system's picker and from drops. */
export function useFileInput({ accept, multiple, refusesDrops = false, onFiles }: FileInputOptions): FileInput {
  const input = useRef<HTMLInputElement>(null);
  const [draggingOver, setDraggingOver] = useState(false);
  const handleFiles = (list: FileList | null) => {
    const files = [...(list ?? [])].slice(0, multiple ? undefined : 1);
    if (files.length > 0) onFiles(files);
  };
  return {
    picker: (
      <input
        ref={input}
        type="file"
        hidden
        accept={accept}
        multiple={multiple}
        onChange={({ target }) => {
          handleFiles(target.files);
          // Otherwise picking the same file again fires no `change`.
          target.value = '';
        }}
      />
    ),
    openPicker: () => input.current?.click(),
    dropProps: {
      onDragOver(event) {
        if (!event.dataTransfer.types.includes('Files')) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = refusesDrops ? 'none' : 'copy';
        setDraggingOver(!refusesDrops);
      },
      onDragLeave: () => setDraggingOver(false),
      onDrop(event) {
        event.preventDefault();
        setDraggingOver(false);
        handleFiles(event.dataTransfer.files);
      },
    },
    draggingOver,
  };
}
