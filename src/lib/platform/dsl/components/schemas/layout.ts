import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { AssetOrUrl, BareExpression, LinkTarget, StatePath, Template } from '#platform/dsl/primitives/strings.ts';
import { IconName, PositiveInt, Size } from '../props.ts';
import { Children, component } from './component.ts';

export const PageSchema = component('Page', {
  onMount: ActionList.optional(),
  width: z.enum(['narrow', 'default', 'wide', 'full']).optional(),
  children: Children,
});

export const SectionSchema = component('Section', {
  title: LocalizableString.optional(),
  anchor: z
    .string()
    .regex(/^[A-Za-z][A-Za-z0-9_-]*$/, {
      error: "anchor must start with a letter and contain only letters, digits, '-' or '_'",
    })
    .optional(),
  variant: z.enum(['boxed', 'plain', 'band']).optional(),
  children: Children,
});

export const RowSchema = component('Row', {
  gap: Size.optional(),
  fit: z.enum(['stretch', 'content']).optional(),
  justify: z.enum(['start', 'center', 'end', 'between']).optional(),
  align: z.enum(['stretch', 'start', 'center', 'end']).optional(),
  wrap: z.boolean().optional(),
  weights: z.array(z.number().positive()).optional(),
  children: Children,
});

export const ColumnSchema = component('Column', {
  gap: Size.optional(),
  maxHeight: Size.optional(),
  children: Children,
});

export const GridSchema = component('Grid', {
  columns: PositiveInt.optional(),
  gap: Size.optional(),
  children: Children,
});

export const TabsSchema = component('Tabs', {
  /** Labels are not interpolated. */
  tabs: z.array(z.object({ label: LocalizableString, children: Children })),
});

export const StepperSchema = component('Stepper', {
  steps: z.array(z.object({ label: LocalizableString, children: Children, canNext: BareExpression.optional() })).min(1),
  bindTo: StatePath.optional().describe('The current step, from 0.'),
  onComplete: ActionList.optional(),
});

export const CardSchema = component('Card', {
  title: LocalizableString.optional(),
  description: LocalizableString.optional(),
  tone: z.enum(['default', 'muted', 'primary']).optional(),
  maxHeight: Size.optional(),
  image: AssetOrUrl.optional().describe('The name of an asset, a URL, or the id of an uploaded file.'),
  imageAspect: z.enum(['wide', 'square', 'tall', 'banner', 'auto']).optional(),
  children: Children,
});

export const HeroSchema = component('Hero', {
  title: LocalizableString,
  subtitle: LocalizableString.optional(),
  eyebrow: LocalizableString.optional(),
  align: z.enum(['center', 'left']).optional(),
  background: z.enum(['none', 'gradient', 'mesh', 'image']).optional(),
  image: AssetOrUrl.min(1).optional(),
  motion: z.enum(['none', 'drift']).optional(),
  children: Children,
});

export const DividerSchema = component('Divider', {
  label: LocalizableString.optional(),
});

export const NavLinkItem = z.object({
  label: LocalizableString,
  to: LinkTarget.describe('The key of a page, "#" and the `anchor` of a Section, or a URL.'),
});
export type NavLinkItem = z.output<typeof NavLinkItem>;

export const NavbarSchema = component('Navbar', {
  brand: LocalizableString.optional(),
  logo: AssetOrUrl.min(1).optional(),
  links: z.array(NavLinkItem).optional(),
  sticky: z.boolean().optional(),
  children: Children,
});

export const SideNavSchema = component('SideNav', {
  brand: LocalizableString.optional(),
  logo: AssetOrUrl.min(1).optional(),
  links: z.array(NavLinkItem.extend({ icon: IconName.optional(), badge: Template.optional() })).optional(),
  children: Children,
});

export const FooterSchema = component('Footer', {
  description: LocalizableString.optional(),
  links: z.array(NavLinkItem).optional(),
  copyright: LocalizableString.optional(),
});

export const AccordionSchema = component('Accordion', {
  /** Labels are not interpolated. */
  items: z.array(z.object({ label: LocalizableString, children: Children })),
  multiple: z.boolean().optional(),
  defaultOpen: z.int().min(0).optional(),
});

export const CarouselSchema = component('Carousel', {
  children: Children,
  autoplay: z.boolean().optional(),
  interval: PositiveInt.optional().describe('In milliseconds.'),
  arrows: z.boolean().optional(),
  dots: z.boolean().optional(),
});

export const WindowShellSchema = component('WindowShell', {
  toolbar: Children.optional(),
  sidebar: Children.optional(),
  sidebarWidth: PositiveInt.optional(),
  sidebarCollapsible: z.boolean().optional(),
  children: Children,
  inspector: Children.optional(),
  inspectorWidth: PositiveInt.optional(),
  inspectorCollapsible: z.boolean().optional(),
  statusBar: Children.optional(),
});

export const ToolbarSchema = component('Toolbar', {
  title: LocalizableString.optional(),
  search: z.object({ bindTo: StatePath, placeholder: LocalizableString.optional() }).optional(),
  children: Children.optional(),
});

export const SplitPaneSchema = component('SplitPane', {
  direction: z.enum(['horizontal', 'vertical']).optional(),
  sizes: z.array(z.number().positive()).optional(),
  minSize: PositiveInt.optional(),
  children: Children.min(2),
});

export const InspectorSectionSchema = z.object({
  /** Not interpolated. */
  label: LocalizableString,
  children: Children,
  collapsible: z.boolean().optional(),
});

export const InspectorSchema = component('Inspector', {
  title: LocalizableString.optional(),
  target: BareExpression.optional().describe('Its value is `this` in all sections.'),
  /** Not interpolated. */
  emptyText: LocalizableString.optional(),
  sections: z.array(InspectorSectionSchema).min(1),
});
