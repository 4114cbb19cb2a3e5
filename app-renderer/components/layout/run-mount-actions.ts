import type { ActionDispatch } from '#app-renderer/context/component-props.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';

/** The session state key that records that `session.onCreate` has run. */
const ON_CREATE_RAN = '__onCreateRan';

interface MountActions {
  /** Runs once in a session's lifetime. */
  readonly sessionOnCreate: ActionList | undefined;
  /** Runs once for each page and store. */
  readonly onMount: ActionList | undefined;
  readonly dispatch: ActionDispatch;
}

/** Runs the actions that are due when a page mounts for the first time. */
export async function runMountActions(
  store: RuntimeStore,
  page: string,
  { sessionOnCreate, onMount, dispatch }: MountActions,
): Promise<void> {
  const { mountSuppressed, mountFiredPages, markMounted, state, setState } = store.getState();
  if (mountSuppressed || Object.hasOwn(mountFiredPages, page)) return;
  markMounted(page);
  try {
    if (sessionOnCreate?.length && state[ON_CREATE_RAN] !== true) {
      // Set first: actions that fail halfway must not run twice.
      setState(ON_CREATE_RAN, true);
      await dispatch(sessionOnCreate, undefined, { origin: 'mount' });
    }
    if (onMount?.length) await dispatch(onMount, undefined, { origin: 'mount' });
  } catch {
    // The dispatcher has reported the error. `onMount` is skipped when `onCreate` fails.
  }
}
