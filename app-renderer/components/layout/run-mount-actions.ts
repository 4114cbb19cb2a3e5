import type { ActionDispatch } from '#app-renderer/context/component-props.ts';
import type { ActionList } from '#platform/dsl/primitives/actions.ts';
import type { RuntimeStore } from '#platform/runtime/state/store.ts';

/** The key of the session state that says that the session's first actions have run. */
const ON_CREATE_RAN = '__onCreateRan';

interface MountActions {
  /** Once in a session's life. */
  readonly sessionOnCreate: ActionList | undefined;
  /** Once for each page and store. */
  readonly onMount: ActionList | undefined;
  readonly dispatch: ActionDispatch;
}

/** Runs what a page shown for the first time has to run. */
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
    // Reported by the dispatcher. A page doesn't start on a session that could not be set up.
  }
}
