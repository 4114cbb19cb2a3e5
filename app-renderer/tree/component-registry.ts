import type { ReactNode } from 'react';
import { ownField } from '#base/records.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { ButtonComponent } from '../components/action/button.tsx';
import { ListComponent } from '../components/data/list.tsx';
import { CommandPaletteComponent } from '../components/desktop/command-palette.tsx';
import { ContextMenuComponent } from '../components/desktop/context-menu.tsx';
import { DropZoneComponent } from '../components/desktop/drop-zone.tsx';
import { InspectorComponent } from '../components/desktop/inspector.tsx';
import { SourceListComponent } from '../components/desktop/source-list.tsx';
import { SplitPaneComponent } from '../components/desktop/split-pane.tsx';
import { StatusBarComponent } from '../components/desktop/status-bar.tsx';
import { ToolbarComponent } from '../components/desktop/toolbar.tsx';
import { WindowShellComponent } from '../components/desktop/window-shell.tsx';
import { CodeBlockComponent } from '../components/display/code-block.tsx';
import { HeadingComponent } from '../components/display/heading.tsx';
import { IconComponent } from '../components/display/icon.tsx';
import { KeyValueComponent } from '../components/display/key-value.tsx';
import { MarkdownComponent } from '../components/display/markdown.tsx';
import { StatComponent } from '../components/display/stat.tsx';
import { TextComponent } from '../components/display/text.tsx';
import { CheckboxComponent } from '../components/input/checkbox.tsx';
import { ComboboxComponent } from '../components/input/combobox.tsx';
import { MultiSelectComponent } from '../components/input/multi-select.tsx';
import { NumberInputComponent } from '../components/input/number-input.tsx';
import { DatePickerComponent, DateTimePickerComponent, TimePickerComponent } from '../components/input/pickers.tsx';
import { RadioGroupComponent } from '../components/input/radio-group.tsx';
import { RichTextEditorComponent } from '../components/input/rich-text-editor.tsx';
import { SelectComponent } from '../components/input/select.tsx';
import { SliderComponent } from '../components/input/slider.tsx';
import { SwitchComponent } from '../components/input/switch.tsx';
import { TextInputComponent } from '../components/input/text-input.tsx';
import { TextareaComponent } from '../components/input/textarea.tsx';
import { CardComponent } from '../components/layout/card.tsx';
import { ColumnComponent } from '../components/layout/column.tsx';
import { GridComponent } from '../components/layout/grid.tsx';
import { PageComponent } from '../components/layout/page.tsx';
import { RowComponent } from '../components/layout/row.tsx';
import { SectionComponent } from '../components/layout/section.tsx';
import { StepperComponent } from '../components/layout/stepper.tsx';
import { TabsComponent } from '../components/layout/tabs.tsx';
import type { ComponentRendererProps, RenderedType, RendererTools } from '../context/component-props.ts';
import { UnknownComponentPlaceholder } from './unknown-component.tsx';

/** The types without a renderer yet. The compiler checks that the registry covers all others. */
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
  | 'Divider'
  | 'Embed'
  | 'EmptyState'
  | 'FileUpload'
  | 'Footer'
  | 'Hero'
  | 'Image'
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
  | 'Table'
  | 'Tick'
  | 'Tooltip'
  | 'Video';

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
  WindowShell: WindowShellComponent,
  Toolbar: ToolbarComponent,
  StatusBar: StatusBarComponent,
  SourceList: SourceListComponent,
  SplitPane: SplitPaneComponent,
  Inspector: InspectorComponent,
  ContextMenu: ContextMenuComponent,
  CommandPalette: CommandPaletteComponent,
  DropZone: DropZoneComponent,
  __unknown: UnknownComponentPlaceholder,
};

/** Nodes are validated before rendering, so each has the props of its type. */
type AnyRenderer = (props: RendererTools & { readonly node: ComponentNode }) => ReactNode;

export const findRenderer = (type: string) => ownField(ComponentRegistry, type) as AnyRenderer | undefined;
