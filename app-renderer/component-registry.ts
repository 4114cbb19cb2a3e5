/*
 * Maps the name of a component type to the function that draws it. The mapped type ties each entry
 * to the props of its own type, so a renderer can't be registered under a name whose props it
 * doesn't accept. `findRenderer` is the way in for names known only at run time: it looks the name
 * up and gives back a function that takes any node, or undefined. That exchange gives up the
 * compiler's check of the props, so it relies on nodes having been validated first.
 */
import type { ReactNode } from 'react';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { ownField } from '#platform/dsl/records.ts';
import type { ComponentRendererProps, RenderedType, RendererTools } from './component-props.ts';
import { ButtonComponent } from './components/button.tsx';
import { CardComponent } from './components/card.tsx';
import { CodeBlockComponent } from './components/code-block.tsx';
import { ColumnComponent } from './components/column.tsx';
import { GridComponent } from './components/grid.tsx';
import { HeadingComponent } from './components/heading.tsx';
import { IconComponent } from './components/icon.tsx';
import { CheckboxComponent } from './components/inputs/checkbox.tsx';
import { ComboboxComponent } from './components/inputs/combobox.tsx';
import { MultiSelectComponent } from './components/inputs/multi-select.tsx';
import { NumberInputComponent } from './components/inputs/number-input.tsx';
import { DatePickerComponent, DateTimePickerComponent, TimePickerComponent } from './components/inputs/pickers.tsx';
import { RadioGroupComponent } from './components/inputs/radio-group.tsx';
import { RichTextEditorComponent } from './components/inputs/rich-text-editor.tsx';
import { SelectComponent } from './components/inputs/select.tsx';
import { SliderComponent } from './components/inputs/slider.tsx';
import { SwitchComponent } from './components/inputs/switch.tsx';
import { TextInputComponent } from './components/inputs/text-input.tsx';
import { TextareaComponent } from './components/inputs/textarea.tsx';
import { KeyValueComponent } from './components/key-value.tsx';
import { ListComponent } from './components/list.tsx';
import { MarkdownComponent } from './components/markdown.tsx';
import { PageComponent } from './components/page.tsx';
import { RowComponent } from './components/row.tsx';
import { SectionComponent } from './components/section.tsx';
import { StatComponent } from './components/stat.tsx';
import { StepperComponent } from './components/stepper.tsx';
import { TabsComponent } from './components/tabs.tsx';
import { TextComponent } from './components/text.tsx';
import { UnknownComponentPlaceholder } from './components/unknown-component.tsx';

/** The types that have no renderer yet. The compiler holds this list and the registry to each other. */
type StillToCome =
  | 'Accordion'
  | 'Alert'
  | 'Audio'
  | 'Avatar'
  | 'Badge'
  | 'Breadcrumb'
  | 'Canvas'
  | 'Carousel'
  | 'Chart'
  | 'ChatPanel'
  | 'CommandPalette'
  | 'ContextMenu'
  | 'Divider'
  | 'DropZone'
  | 'Embed'
  | 'EmptyState'
  | 'FileUpload'
  | 'Footer'
  | 'Hero'
  | 'Image'
  | 'Inspector'
  | 'KeyListener'
  | 'LanguageSwitcher'
  | 'Link'
  | 'Map'
  | 'Matrix'
  | 'Modal'
  | 'Navbar'
  | 'Pagination'
  | 'Progress'
  | 'QRCode'
  | 'SideNav'
  | 'Skeleton'
  | 'SourceList'
  | 'SplitPane'
  | 'StatusBar'
  | 'Table'
  | 'Tick'
  | 'Toolbar'
  | 'Tooltip'
  | 'Video'
  | 'WindowShell';

/**
 * To add a renderer, take its name off `StillToCome` and add the entry in the same change. With
 * only the first step the registry lacks a required key, and with only the second it has a key the
 * type doesn't allow; both fail to compile. `Exclude` ignores names that aren't in `RenderedType`,
 * so a misspelt name in the list raises no error by itself.
 */
type ComponentRegistry = {
  readonly [Type in Exclude<RenderedType, StillToCome>]: (props: ComponentRendererProps<Type>) => ReactNode;
};

/** The renderer of each component type. */
export const ComponentRegistry: ComponentRegistry = {
  Page: PageComponent,
  Section: SectionComponent,
  Row: RowComponent,
  Column: ColumnComponent,
  Grid: GridComponent,
  Tabs: TabsComponent,
  Stepper: StepperComponent,
  Card: CardComponent,
  Heading: HeadingComponent,
  Text: TextComponent,
  Markdown: MarkdownComponent,
  Stat: StatComponent,
  KeyValue: KeyValueComponent,
  CodeBlock: CodeBlockComponent,
  Icon: IconComponent,
  List: ListComponent,
  Button: ButtonComponent,
  TextInput: TextInputComponent,
  Textarea: TextareaComponent,
  NumberInput: NumberInputComponent,
  Checkbox: CheckboxComponent,
  DatePicker: DatePickerComponent,
  Select: SelectComponent,
  RadioGroup: RadioGroupComponent,
  MultiSelect: MultiSelectComponent,
  Slider: SliderComponent,
  Switch: SwitchComponent,
  TimePicker: TimePickerComponent,
  DateTimePicker: DateTimePickerComponent,
  Combobox: ComboboxComponent,
  RichTextEditor: RichTextEditorComponent,
  __unknown: UnknownComponentPlaceholder,
};

/** Nodes are validated before they are drawn, so each holds the props of its type. */
type AnyRenderer = (props: RendererTools & { readonly node: ComponentNode }) => ReactNode;

/**
 * The cast is needed because the entries form a union of functions with different props, which
 * TypeScript lets you call only with props that satisfy all of them at once. `Button` gives
 * `ButtonComponent`, while `Chart` has no entry and gives undefined. The lookup doesn't fall back
 * to `__unknown`, so callers have to deal with undefined themselves.
 */
export const findRenderer = (type: string) => ownField(ComponentRegistry, type) as AnyRenderer | undefined;
