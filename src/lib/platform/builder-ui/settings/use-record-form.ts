import { useKeptState } from '#platform/ui-kit/hooks/use-kept-state.ts';

export interface RecordForm<Fields extends object> {
  /** What the form shows. Fields that the user hasn't changed follow the record. */
  readonly fields: Fields;
  /** What differs from the record because the user changed it, with texts trimmed. */
  readonly changes: Partial<Fields>;
  readonly edit: (fields: Partial<Fields>) => void;
  /** To be called once the changes are saved. What was edited meanwhile stays. */
  readonly endEdits: () => void;
}

/** The state of a form over some fields of a record. Unsaved edits outlive the form; `key` names them. */
export function useRecordForm<Fields extends object>(key: string, record: Fields): RecordForm<Fields> {
  const [edits, setEdits] = useKeptState<Partial<Fields>>(key, {});
  return {
    fields: { ...record, ...edits },
    changes: difference(trimmed(edits), record),
    edit: fields => setEdits(before => difference({ ...before, ...fields }, record)),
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
