import { z } from 'zod';
import { ActionList } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import { AssetName, DataTemplate, LinkTemplate, Template } from '#platform/dsl/primitives/strings.ts';
import { Amount, AssetRefField, CssLength, IconName, PositiveInt, Size } from '../props.ts';
import { Children, component } from './component.ts';

export const HeadingSchema = component('Heading', {
  content: LocalizableString,
  level: z.literal([1, 2, 3, 4]).optional(),
  size: z.literal('display').optional().describe('Desktop apps show it no larger.'),
});

export const TextSchema = component('Text', {
  content: LocalizableString,
  variant: z.enum(['default', 'muted']).optional(),
  size: z.enum(['md', 'lg', 'lead']).optional(),
});

export const MarkdownSchema = component('Markdown', {
  content: LocalizableString,
  assets: z
    .record(z.string().min(1), AssetName.min(1))
    .optional()
    .describe('The names of assets, by the keys that the content uses after "asset:".'),
  glossary: z.array(z.object({ term: LocalizableString, definition: LocalizableString })).optional(),
});

export const StatSchema = component('Stat', {
  label: LocalizableString,
  value: LocalizableString,
  hint: LocalizableString.optional(),
  size: z.literal('lg').optional(),
  onClick: ActionList.optional(),
});

export const EmptyStateSchema = component('EmptyState', {
  title: LocalizableString,
  description: LocalizableString.optional(),
  icon: z.string().optional().describe('One character, such as an emoji.'),
  children: Children,
});

const hasSource = (media: { src?: string | undefined; asset?: string | undefined }) =>
  Boolean(media.src || media.asset);
const sourceMissing = (type: string) => ({ error: `${type} requires \`src\` (URL) or \`asset\` (app-asset name)` });

export const ImageSchema = component('Image', {
  src: Template.optional().describe('A URL. An uploaded file has "/api/apps/<meta.id>/file/{{ its id }}".'),
  asset: AssetRefField,
  alt: LocalizableString.optional(),
  width: CssLength.optional(),
  height: CssLength.optional(),
  rounded: z.boolean().optional(),
}).refine(hasSource, sourceMissing('Image'));

export const AvatarSchema = component('Avatar', {
  src: Template.optional(),
  asset: AssetRefField,
  fallback: LocalizableString,
  size: Size.optional(),
});

export const KeyValueSchema = component('KeyValue', {
  source: DataTemplate.describe('One record.'),
  fields: z
    .array(
      z.object({
        field: z.string(),
        label: LocalizableString.optional(),
        format: z.enum(['text', 'number', 'currency', 'date', 'json']).optional(),
      }),
    )
    .optional(),
  layout: z.enum(['two-column', 'vertical']).optional(),
});

export const CodeBlockSchema = component('CodeBlock', {
  content: Template,
  language: z.string().optional(),
  copyable: z.boolean().optional(),
  height: Size.optional(),
});

export const IconSchema = component('Icon', {
  name: IconName,
  size: Size.optional(),
  tone: z.enum(['default', 'muted', 'primary', 'accent']).optional(),
});

export const QRCodeSchema = component('QRCode', {
  value: Template.min(1),
  caption: LocalizableString.optional(),
  size: Size.optional(),
});

export const VideoSchema = component('Video', {
  src: Template.optional(),
  asset: AssetRefField,
  poster: Template.optional(),
  posterAsset: AssetRefField,
  controls: z.boolean().optional(),
  autoplay: z.boolean().optional(),
  loop: z.boolean().optional(),
  muted: z.boolean().optional(),
  width: CssLength.optional(),
  height: CssLength.optional(),
  rounded: z.boolean().optional(),
}).refine(hasSource, sourceMissing('Video'));

export const AudioSchema = component('Audio', {
  src: Template.optional(),
  asset: AssetRefField,
  controls: z.boolean().optional(),
  autoplay: z.boolean().optional(),
  loop: z.boolean().optional(),
  muted: z.boolean().optional(),
}).refine(hasSource, sourceMissing('Audio'));

export const EmbedSchema = component('Embed', {
  src: Template.optional(),
  asset: AssetRefField,
  title: LocalizableString.optional(),
  aspect: z.enum(['16:9', '4:3', '1:1', 'auto']).optional(),
  height: CssLength.optional(),
  allowFullscreen: z.boolean().optional(),
}).refine(hasSource, sourceMissing('Embed'));

export const BreadcrumbSchema = component('Breadcrumb', {
  items: z.array(z.object({ label: LocalizableString, to: LinkTemplate.optional() })),
});

export const SkeletonSchema = component('Skeleton', {
  variant: z.enum(['text', 'rect', 'circle']).optional(),
  width: CssLength.optional(),
  height: CssLength.optional(),
  count: PositiveInt.optional(),
});

export const ProgressSchema = component('Progress', {
  value: Amount.optional(),
  max: z.number().optional(),
  label: LocalizableString.optional(),
  variant: z.enum(['default', 'success', 'warning', 'destructive']).optional(),
});

export const StatusBarSchema = component('StatusBar', {
  children: Children.optional(),
  trailing: Children.optional(),
});
