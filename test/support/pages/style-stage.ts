import type { ComponentNode } from '#platform/dsl/components/node.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import { SAMPLE_STATE } from '#test/documents/style-samples.ts';
import { type AppStage, openAppStage } from './app-stage.ts';

/** An app stage for looking at what the stylesheet makes of the style samples. */
export interface StyleStage extends AppStage {
  showSample(meta: Partial<AppMeta>, children: ComponentNode[], state?: object): Promise<void>;
  /** One computed value for each element that matches. The selector may end in a pseudo-element. */
  computed(selector: string, property: string): Promise<string[]>;
}

export async function openStyleStage(): Promise<StyleStage> {
  const stage = await openAppStage();
  const { page } = stage;
  await page.route(/fonts\.googleapis\.com|openstreetmap/, route => route.abort());
  return {
    ...stage,
    async showSample(meta, children, state) {
      const spec = { meta: { id: 'app', name: 'App', ...meta }, pages: { home: { type: 'Page' as const, children } } };
      await stage.show(spec, { initialState: { ...SAMPLE_STATE, ...state } });
      // Tables load their library first.
      if (JSON.stringify(children).includes('"Table"')) await page.locator('table').waitFor();
    },
    computed(selector, property) {
      const [elements = '', pseudo] = selector.split(/(?=::)/);
      return page
        .locator(elements)
        .evaluateAll(
          (all, { pseudo, property }) => all.map(each => getComputedStyle(each, pseudo).getPropertyValue(property)),
          { pseudo, property },
        );
    },
  };
}
