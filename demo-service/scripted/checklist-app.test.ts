/*
 * Checks that the design a person picks looks the same in the finished app as in its preview. It
 * builds each proposed design to the last step and compares the two resolved theme styles, for
 * both app targets.
 */
import { expect, test } from 'vitest';
import { buildDesignPreviewSpec } from '#platform/builder-ui/previews/design-preview.ts';
import { resolveThemeScope } from '#platform/dsl/design/theme-scope.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import { buildSteps, checklistProposals } from './checklist-app.ts';

test.each(['rarezaz', 'web'] as const)('a %s app has the colours of the design that was picked', target => {
  const { archetype, preview, options } = checklistProposals('Errands', target, 0);
  for (const option of options) {
    // The last step holds the complete app; an empty list of steps fails the test.
    const { spec } = buildSteps({ id: 'a', name: '', target }, 'Errands', option).at(-1) ?? expect.unreachable();
    const { meta } = spec as { meta: AppMeta };
    const shown = resolveThemeScope(buildDesignPreviewSpec(preview, option, archetype).meta, 'static').style;
    // The app's style may hold more than the preview's, but whatever the preview shows must match.
    expect(resolveThemeScope(meta, 'live').style).toMatchObject(shown ?? expect.unreachable());
  }
});
