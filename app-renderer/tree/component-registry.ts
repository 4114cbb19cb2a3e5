import type { ReactNode } from 'react';
import { ownField } from '#base/records.ts';
import type { ComponentNode } from '#platform/dsl/components/node.ts';
import { ButtonComponent } from '../components/action/button.tsx';
import { LanguageSwitcherComponent } from '../components/action/language-switcher.tsx';
import { LinkComponent } from '../components/action/link.tsx';
import { ChatPanelComponent } from '../components/ai/chat-panel.tsx';
import { KeyListenerComponent } from '../components/behavior/key-listener.ts';
import { TickComponent } from '../components/behavior/tick.ts';
import { ModalComponent } from '../components/container/modal.tsx';
import { TooltipComponent } from '../components/container/tooltip.tsx';
import { CanvasComponent } from '../components/data/canvas/canvas.tsx';
import { ChartComponent } from '../components/data/chart/chart.tsx';
import { ListComponent } from '../components/data/list.tsx';
import { MapComponent } from '../components/data/map/map.tsx';
import { MatrixComponent } from '../components/data/matrix/matrix.tsx';
import { PaginationComponent } from '../components/data/pagination.tsx';
import { TableComponent } from '../components/data/table/table.tsx';
import { CommandPaletteComponent } from '../components/desktop/command-palette.tsx';
import { ContextMenuComponent } from '../components/desktop/context-menu.tsx';
import { DropZoneComponent } from '../components/desktop/drop-zone.tsx';
import { InspectorComponent } from '../components/desktop/inspector.tsx';
import { SourceListComponent } from '../components/desktop/source-list.tsx';
import { SplitPaneComponent } from '../components/desktop/split-pane.tsx';
import { StatusBarComponent } from '../components/desktop/status-bar.tsx';
import { ToolbarComponent } from '../components/desktop/toolbar.tsx';
import { WindowShellComponent } from '../components/desktop/window-shell.tsx';
import { AvatarComponent } from '../components/display/avatar.tsx';
import { BreadcrumbComponent } from '../components/display/breadcrumb.tsx';
import { CodeBlockComponent } from '../components/display/code-block.tsx';
import { EmbedComponent } from '../components/display/embed.tsx';
import { EmptyStateComponent } from '../components/display/empty-state.tsx';
import { HeadingComponent } from '../components/display/heading.tsx';
import { IconComponent } from '../components/display/icon.tsx';
import { ImageComponent } from '../components/display/image.tsx';
import { KeyValueComponent } from '../components/display/key-value.tsx';
import { MarkdownComponent } from '../components/display/markdown.tsx';
import { AudioComponent, VideoComponent } from '../components/display/players.tsx';
import { ProgressComponent } from '../components/display/progress.tsx';
import { QRCodeComponent } from '../components/display/qr-code.tsx';
import { SkeletonComponent } from '../components/display/skeleton.tsx';
import { StatComponent } from '../components/display/stat.tsx';
import { TextComponent } from '../components/display/text.tsx';
import { CheckboxComponent } from '../components/input/checkbox.tsx';
import { ComboboxComponent } from '../components/input/combobox.tsx';
import { FileUploadComponent } from '../components/input/file-upload.tsx';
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
import { AccordionComponent } from '../components/layout/accordion.tsx';
import { CardComponent } from '../components/layout/card.tsx';
import { CarouselComponent } from '../components/layout/carousel.tsx';
import { ColumnComponent } from '../components/layout/column.tsx';
import { DividerComponent } from '../components/layout/divider.tsx';
import { GridComponent } from '../components/layout/grid.tsx';
import { HeroComponent } from '../components/layout/hero.tsx';
import { FooterComponent } from '../components/layout/navigation/footer.tsx';
import { NavbarComponent } from '../components/layout/navigation/navbar.tsx';
import { SideNavComponent } from '../components/layout/navigation/side-nav.tsx';
import { PageComponent } from '../components/layout/page.tsx';
import { RowComponent } from '../components/layout/row.tsx';
import { SectionComponent } from '../components/layout/section.tsx';
import { StepperComponent } from '../components/layout/stepper.tsx';
import { TabsComponent } from '../components/layout/tabs.tsx';
import { AlertComponent } from '../components/status/alert.tsx';
import { BadgeComponent } from '../components/status/badge.tsx';
import type { ComponentRendererProps, RenderedType, RendererTools } from '../context/component-props.ts';
import { UnknownComponentPlaceholder } from './unknown-component.tsx';

type ComponentRegistry = {
  readonly [Type in RenderedType]: (props: ComponentRendererProps<Type>) => ReactNode;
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
  Accordion: AccordionComponent,
  Carousel: CarouselComponent,
  Hero: HeroComponent,
  Divider: DividerComponent,
  Navbar: NavbarComponent,
  SideNav: SideNavComponent,
  Footer: FooterComponent,
  EmptyState: EmptyStateComponent,
  Image: ImageComponent,
  Avatar: AvatarComponent,
  QRCode: QRCodeComponent,
  Video: VideoComponent,
  Audio: AudioComponent,
  Embed: EmbedComponent,
  Breadcrumb: BreadcrumbComponent,
  Skeleton: SkeletonComponent,
  Progress: ProgressComponent,
  Table: TableComponent,
  Chart: ChartComponent,
  Map: MapComponent,
  Pagination: PaginationComponent,
  Matrix: MatrixComponent,
  Canvas: CanvasComponent,
  Badge: BadgeComponent,
  Alert: AlertComponent,
  FileUpload: FileUploadComponent,
  Modal: ModalComponent,
  Tooltip: TooltipComponent,
  Link: LinkComponent,
  LanguageSwitcher: LanguageSwitcherComponent,
  Tick: TickComponent,
  KeyListener: KeyListenerComponent,
  ChatPanel: ChatPanelComponent,
  __unknown: UnknownComponentPlaceholder,
};

/** Nodes are validated before rendering, so each has the props of its type. */
type AnyRenderer = (props: RendererTools & { readonly node: ComponentNode }) => ReactNode;

export const findRenderer = (type: string) => ownField(ComponentRegistry, type) as AnyRenderer | undefined;
