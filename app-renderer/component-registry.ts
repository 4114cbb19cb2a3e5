import type { ReactNode } from 'react';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { ownField } from '#platform/dsl/records.ts';
import type { ComponentRendererProps, RenderedType, RendererTools } from './component-props.ts';
import { PageComponent } from './components/page.tsx';
import { TextComponent } from './components/text.tsx';

/** The types that still need a renderer. */
type StillToCome = Exclude<RenderedType, 'Page' | 'Text'>;

type ComponentRegistry = {
  readonly [Type in Exclude<RenderedType, StillToCome>]: (props: ComponentRendererProps<Type>) => ReactNode;
};

/** The renderer of each component type. */
export const ComponentRegistry: ComponentRegistry = {
  Page: PageComponent,
  Text: TextComponent,
};

/** Nodes are validated before they are drawn, so each holds the props of its type. */
type AnyRenderer = (props: RendererTools & { readonly node: ComponentNode }) => ReactNode;

export const findRenderer = (type: string) => ownField(ComponentRegistry, type) as AnyRenderer | undefined;
