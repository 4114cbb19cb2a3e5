// Maps each Builder tool to its phase, its phrase in the `builder.progress.tools` messages and the phrase's parameters.
import { fieldAt, isPlainRecord, ownField, textOf } from '#base/records.ts';
import { stripToolName } from '#platform/agent/transcript-replay.ts';

export type ToolPhase = 'understand' | 'data' | 'ui' | 'agent' | 'looks' | 'other';
/**
 * Placeholder names with their texts. An empty text counts as a missing value when a phrase
 * variant is chosen.
 */
export type ToolParams = Readonly<Record<string, string>>;

export interface BuilderToolLabel {
  readonly phase: ToolPhase;
  /** Defaults to the tool's name. */
  readonly key?: string;
  /**
   * Left out where the phrases need no value. The input is whatever the call contained, so the
   * function must cope with null and with unexpected shapes.
   */
  readonly params?: (input: unknown) => ToolParams;
}

export interface ToolDescription {
  readonly phase: ToolPhase;
  readonly key: string;
  readonly params: ToolParams;
}

/**
 * Strips the tool name, looks up its label and fills in the defaults. For example,
 * `mcp__kivo__add_component` with `{ component: { type: 'SideNav' } }` gives the phase `ui`, the
 * key `add_component` and the params `{ type: 'SideNav' }`, while `Read` gives the key `sdk_read`
 * and no params.
 */
export function describeToolCall(toolName: string, input: unknown): ToolDescription {
  const name = stripToolName(toolName);
  // Looks at own fields only, so a tool called `constructor` is treated as unknown.
  const label = ownField(builderToolLabels, name);
  // An unknown tool passes its own name as the parameter, so the generic phrase can still say what
  // is running.
  if (!label) return { ...DEFAULT_TOOL_LABEL, params: { name } };
  return { phase: label.phase, key: label.key ?? name, params: label.params?.(input) ?? {} };
}

const DEFAULT_TOOL_LABEL = { phase: 'other', key: 'generic' } as const;

const textAt = (input: unknown, ...path: string[]): string => textOf(fieldAt(input, ...path));

/** Fills the parameter `name` from the input field at `path`, by default the field of the same name. */
const param =
  (name: string, path = [name]) =>
  (input: unknown): ToolParams => ({ [name]: textAt(input, ...path) });

/**
 * Must stand above the table, whose entries read it while the module loads.
 */
const byName = param('name');

/**
 * Takes the first shape that fits: a plain string, then the first value of a record by language,
 * then the tray. `{ en: 'File', ja: 'ファイル' }` gives "File".
 */
function menuLabel(input: unknown): ToolParams {
  const label = fieldAt(input, 'label');
  if (typeof label === 'string') return { label };
  // A localised label: any language will do.
  if (isPlainRecord(label)) return { label: String(Object.values(label)[0] ?? '') };
  // With an empty label, a phrase variant that does without `{label}` is preferred if there is
  // one.
  return { label: fieldAt(input, 'where') === 'tray' ? 'tray' : '' };
}

/**
 * The keys are stripped tool names. Parameter names must match the placeholders in the messages,
 * not the input fields: `param('id', ['pageId'])` turns `{ pageId: 'main' }` into `{ id: 'main' }`
 * for a phrase with `{id}`. For `add_component`, `describe_component` and `describe_pattern`,
 * `shownParams` in `step-phrases.ts` also reads the parameter by name, so a rename has to be made
 * in both places.
 */
export const builderToolLabels: Readonly<Record<string, BuilderToolLabel>> = {
  get_spec: { phase: 'understand' },
  get_spec_outline: { phase: 'understand' },
  list_components: { phase: 'understand' },
  list_operations: { phase: 'understand' },
  describe_operation: { phase: 'understand', params: byName },
  describe_component: { phase: 'understand', params: param('name', ['type']) },
  describe_pattern: { phase: 'understand', params: param('id') },
  get_env_spec: { phase: 'understand' },
  read_runtime_logs: { phase: 'understand' },
  list_tenant_skills: { phase: 'understand' },
  describe_skill: { phase: 'understand', params: byName },
  web_search: { phase: 'understand', params: param('query') },
  list_configured_mcps: { phase: 'understand' },
  describe_mcp: { phase: 'understand', params: param('slug') },
  app_asset_list: { phase: 'understand' },
  app_asset_exists: { phase: 'understand', params: byName },
  Read: { phase: 'understand', key: 'sdk_read' },
  Grep: { phase: 'understand', key: 'sdk_search' },
  Glob: { phase: 'understand', key: 'sdk_search' },
  Bash: { phase: 'understand', key: 'sdk_probe' },

  geocode_place: { phase: 'data', params: param('query') },
  add_collection: { phase: 'data', params: byName },
  update_collection_seed: { phase: 'data', params: byName },
  update_collection: { phase: 'data', params: byName },
  create_app_operation: { phase: 'data', params: byName },
  update_app_operation: { phase: 'data', params: byName },
  edit_app_operation: { phase: 'data', params: byName },
  test_operation: { phase: 'data', params: byName },
  delete_app_operation: { phase: 'data', params: byName },
  set_query: { phase: 'data', params: byName },
  delete_query: { phase: 'data', params: byName },
  set_session_oncreate: { phase: 'data' },
  set_app_roles: { phase: 'data' },
  set_access: { phase: 'data', params: byName },
  add_schedule: { phase: 'data', params: param('description') },
  update_schedule: { phase: 'data', params: param('id') },
  remove_schedule: { phase: 'data', params: param('id') },

  add_page: { phase: 'ui', params: param('id', ['pageId']) },
  remove_page: { phase: 'ui', params: param('id', ['pageId']) },
  add_component: { phase: 'ui', params: param('type', ['component', 'type']) },
  update_component: { phase: 'ui' },
  remove_component: { phase: 'ui' },
  attach_action: { phase: 'ui' },

  set_agent: { phase: 'agent', params: byName },
  delete_agent: { phase: 'agent', params: byName },
  set_agent_skills: { phase: 'agent', params: byName },
  set_agent_mcp: { phase: 'agent', params: byName },

  propose_designs: { phase: 'looks' },
  set_app_theme: { phase: 'looks' },
  set_shell_scheme: { phase: 'looks' },
  set_meta: { phase: 'looks' },
  set_session_naming: { phase: 'looks' },
  set_session_mode: { phase: 'looks' },
  set_rarezaz: { phase: 'looks' },
  set_menu: { phase: 'looks', params: menuLabel },
  translate_app: { phase: 'looks' },
  app_asset_write: { phase: 'looks', params: byName },
  app_asset_rename: { phase: 'looks', params: byName },
  app_asset_delete: { phase: 'looks', params: byName },
  app_asset_promote: {
    phase: 'looks',
    // `||` rather than `??`, because an empty `appAssetName` must also fall back to the builder's
    // name for the asset.
    params: input => ({ name: textAt(input, 'appAssetName') || textAt(input, 'builderAssetName') }),
  },
  generate_app_artwork: { phase: 'looks', params: byName },
};
