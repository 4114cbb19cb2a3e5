// Writes the reference for authors of app documents. All names and types come from the schemas that check documents.
import { z } from 'zod';
import { COMPONENT_CATALOG, ComponentSchema, PageSchema } from '#platform/dsl/components/catalog.ts';
import type { ComponentCategory, ComponentDef } from '#platform/dsl/components/node.ts';
import { IconName } from '#platform/dsl/components/props.ts';
import { AppSpecSchema } from '#platform/dsl/document/app-spec.ts';
import { DesignProposalsSchema } from '#platform/dsl/document/design-proposals.ts';
import { RarezazMenuItemSchema } from '#platform/dsl/document/rarezaz.ts';
import { ALLOWED_METHODS, BUILTINS, FILTERS, MATH_BUILTINS } from '#platform/dsl/expression/library.ts';
import { defOf } from '#platform/dsl/loading/schema-inspection.ts';
import { Action, AUTHORABLE_ACTION_KINDS, Expression } from '#platform/dsl/primitives/actions.ts';
import { LocalizableString } from '#platform/dsl/primitives/localizable.ts';
import type { OperationDefinition } from '#platform/operations/operation.ts';
import { PLATFORM_OPERATIONS } from '#platform/operations/registry.ts';

type Schema = z.core.$ZodType;

/** Explained once, and elsewhere only named. */
const NAMED_TYPES = new Map<Schema, string>([
  [ComponentSchema, 'Component'],
  [Action, 'Action'],
  [Expression, 'Value'],
  [LocalizableString, 'Text'],
  [IconName, 'IconName'],
  [RarezazMenuItemSchema, 'MenuItem'],
  [PageSchema, 'Page'],
  [DesignProposalsSchema, 'notes of the Builder'],
]);

const CATEGORIES: Readonly<Record<ComponentCategory, string>> = {
  layout: 'Layout',
  display: 'Texts and media',
  data: 'Data',
  status: 'Status',
  input: 'Inputs',
  container: 'Dialogs and tooltips',
  action: 'Buttons and links',
  ai: 'AI',
  behavior: 'Behaviour',
};

export const writeReference = (): string => `# Reference for app documents

Written by \`npm test -- reference -u\` from the schemas that check documents. A \`?\` marks a field that may be left out.

- Text: a string, or one string for each language, such as \`{"en": "Hello", "ja": "こんにちは"}\`
- Value: a string, a number, true, false or null
- Component: an object with the \`type\` of a component below and its fields. It may also have an \`id\`, and \`showIf\`, an
  expression that hides it while it isn't true
- Action: an object with the \`type\` of an action below and its fields. A list of actions runs in order
- MenuItem: \`{"separator": true}\`, or an object with a \`label\` and \`actions\` or \`items\`, and optionally an \`accelerator\`
  and \`enabled\`, an expression
- IconName: ${IconName.options.join(', ')}

## Document

${codeBlock(fieldLines(AppSpecSchema.fields))}

## Expressions

Strings may contain expressions in \`{{ }}\`. They read \`state\`, \`collection.<name>\`, \`query.<name>\`, \`this\` (the current row
or event) and \`$\` (what \`assign\` has set). Operators are those of JavaScript, but \`==\` stands for \`===\`.

- Functions: ${namesOf(BUILTINS)}, and of \`Math\`: ${namesOf(MATH_BUILTINS)}
- Methods: ${namesOf(ALLOWED_METHODS)}
- Filters, as in \`{{ state.total | currency }}\`: ${namesOf(FILTERS)}

## Actions

${Action.options.filter(isAuthorable).map(describeAction).join('\n\n')}

${Object.entries(CATEGORIES).map(describeCategory).join('\n\n')}

## Operations

For the action \`operation.call\` and for queries.

${PLATFORM_OPERATIONS.map(describeOperation).join('\n\n')}
`;

const namesOf = (table: ReadonlyMap<string, unknown>): string =>
  [...table.keys()].map(name => `\`${name}\``).join(', ');

const codeBlock = (text: string, language = ''): string => `\`\`\`${language}\n${text}\n\`\`\``;

type ActionSchema = (typeof Action.options)[number];

const isAuthorable = ({ shape }: ActionSchema): boolean =>
  AUTHORABLE_ACTION_KINDS.some(kind => kind === shape.type.value);

function describeAction({ shape: { type, ...fields } }: ActionSchema): string {
  return `### ${type.value}\n\n${codeBlock(fieldLines(fields))}`;
}

function describeCategory([category, title]: [string, string]): string {
  const components = COMPONENT_CATALOG.filter(def => def.category === category);
  return [`## ${title}`, ...components.map(describeComponent)].join('\n\n');
}

function describeComponent({ type, summary, schema, example }: ComponentDef): string {
  const { type: _type, id: _id, showIf: _showIf, version: _version, ...fields } = schema.shape;
  const parts = [`### ${type}`, summary, codeBlock(fieldLines(fields))];
  if (example) parts.push(codeBlock(JSON.stringify(JSON.parse(example), null, 2), 'json'));
  return parts.join('\n\n');
}

function describeOperation({ name, description, paramsSchema }: OperationDefinition): string {
  return [`### ${name}`, description, codeBlock(typeOf(paramsSchema))].join('\n\n');
}

function fieldLines(fields: Readonly<Record<string, Schema>>, indent = ''): string {
  const lines = Object.entries(fields).flatMap(([name, field]) => {
    const isOptional = z.core.safeParse(field, undefined).success;
    const { description } = field as z.ZodType;
    const comment = description ? wrap(description).map(line => `${indent}// ${line}`) : [];
    return [...comment, `${indent}${name}${isOptional ? '?' : ''}: ${typeOf(field, indent)}`];
  });
  return lines.join('\n');
}

const wrap = (text: string): string[] => text.match(/.{1,100}(?= |$)/g)?.map(line => line.trim()) ?? [];

function typeOf(schema: Schema, indent = ''): string {
  const name = NAMED_TYPES.get(schema);
  if (name) return name;
  const def = defOf(schema);
  switch (def.type) {
    case 'optional':
    case 'default':
    case 'catch':
      return typeOf(def.innerType, indent);
    case 'nullable':
      return `${typeOf(def.innerType, indent)} | null`;
    case 'lazy':
      return typeOf(def.getter(), indent);
    case 'pipe':
      return typeOf(def.in, indent);
    case 'literal':
      return def.values.map(value => JSON.stringify(value)).join(' | ');
    case 'enum':
      return Object.values(def.entries)
        .map(value => JSON.stringify(value))
        .join(' | ');
    case 'union':
      return [...new Set(def.options.map(option => typeOf(option, indent)))].join(' | ');
    case 'array':
      return `list of ${grouped(typeOf(def.element, indent))}`;
    case 'record':
      return `map of ${grouped(typeOf(def.valueType, indent))}`;
    case 'object':
      return `{\n${fieldLines(def.shape, `${indent}  `)}\n${indent}}`;
    case 'unknown':
    case 'custom':
      return 'anything';
    default:
      return def.type;
  }
}

/** Keeps the choices of a list's items apart from those of the field. */
const grouped = (type: string): string => (type.includes(' | ') && !type.startsWith('{') ? `(${type})` : type);
