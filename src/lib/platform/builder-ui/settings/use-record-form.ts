import { useState } from 'react';

export interface RecordForm<Fields extends object> {
  /** What the form shows. Fields that the user hasn't changed follow the record. */
  readonly fields: Fields;
  /** What differs from the record because the user changed it, with texts trimmed. */
  readonly changes: Partial<Fields>;
  readonly edit: (fields: Partial<Fields>) => void;
  /** To be called once the record has the saved changes. What was edited meanwhile stays. */
  readonly endEdits: () => void;
}

/** The state of a form over some fields of a record. */
export function useRecordForm<Fields extends object>(record: Fields): RecordForm<Fields> {
  const [edits, setEdits] = useState<Partial<Fields>>({});
  return {
    fields: { ...record, ...edits },
    changes: difference(trimmed(edits), record),
    // Also a value that equals the record's: the record may be about to change to what was saved last.
    edit: fields => setEdits(before => ({ ...before, ...fields })),
    endEdits: () => setEdits(now => difference(now, edits)),
  };
}

/** The fields whose values are others than in `base`. */
function difference<Fields extends object>(fields: Partial<Fields>, base: Partial<Fields>): Partial<Fields> {
  const differs = ([name, value]: [string, unknown]) => value !== base[name as keyof Fields];
  return Object.fromEntries(Object.entries(fields).filter(differs)) as Partial<Fields>;
}

function trimmed<Fields extends object>(fields: Partial<Fields>): Partial<Fields> {
  const trim = ([name, value]: [string, unknown]) => [name, typeof value === 'string' ? value.trim() : value];
  return Object.fromEntries(Object.entries(fields).map(trim)) as Partial<Fields>;
}
