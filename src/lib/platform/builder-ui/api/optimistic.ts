// Optimistic writes: show a change at once, send it, and undo that change alone if the service refuses it.
import { useCallback, useRef, useState } from 'react';
import type { AppRecord } from '#rarezaz/shared/app-console.ts';
import type { WriteResult } from './app-api.ts';

type Undo = () => void;
type Update<T> = (value: T) => T;

type OnPatch = (fields: Partial<AppRecord>) => void;

/** The props of a component that edits the app record. */
export interface AppEditorProps {
  readonly app: AppRecord;
  /** Merges fields into the Builder screen's copy of the record. */
  readonly onPatch: OnPatch;
}

export interface OptimisticWrite {
  readonly apply: () => Undo;
  readonly send: () => Promise<WriteResult>;
  /** Called after the undo, to show the failure. */
  readonly onFailure?: ((code: string) => void) | undefined;
}

/** Resolves to whether the service accepted the write. */
export async function writeOptimistically({ apply, send, onFailure }: OptimisticWrite): Promise<boolean> {
  const undo = apply();
  const result = await send();
  if (result === true) return true;
  undo();
  onFailure?.(result);
  return false;
}

/** Changes fields of the app record. The undo restores only those fields. */
export function changeAppRecord(app: AppRecord, onPatch: OnPatch, fields: Partial<AppRecord>): Undo {
  const before = Object.fromEntries(Object.keys(fields).map(name => [name, app[name as keyof AppRecord]]));
  onPatch(fields);
  return () => onPatch(before);
}

/**
 * State whose changes can be undone in any order. An undo replays all other changes, so overlapping writes, even to
 * the same field, end in what the service accepted. Updates must be pure.
 */
export function useUndoableState<T>(): [value: T | null, change: (update: Update<T | null>) => Undo] {
  const [value, setValue] = useState<T | null>(null);
  const changes = useRef<readonly { readonly update: Update<T | null> }[]>([]);
  const change = useCallback((update: Update<T | null>): Undo => {
    const entry = { update };
    changes.current = [...changes.current, entry];
    setValue(update);
    return () => {
      changes.current = changes.current.filter(other => other !== entry);
      setValue(changes.current.reduce<T | null>((state, other) => other.update(state), null));
    };
  }, []);
  return [value, change];
}
