import { PAGE_STATE_KEY, pickCurrentPage } from '#platform/dsl/access/page-access.ts';
import { useCanViewPage, useRuntime, useRuntimeStore } from '#platform/runtime/react/runtime-hooks.ts';

/** The key of the page that the session shows. */
export function useCurrentPage(): string | undefined {
  const requested = useRuntimeStore(({ state }) => state[PAGE_STATE_KEY]);
  return pickCurrentPage(useRuntime().pages, requested, useCanViewPage());
}
