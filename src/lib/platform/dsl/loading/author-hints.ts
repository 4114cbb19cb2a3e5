// Finds what validation lets pass although it does nothing, or not what the writer of the document meant.
import { z } from 'zod';
import { nearest, suggest } from '#base/nearest.ts';
import { fieldAt, isPlainRecord, ownField, recordOf, textOf } from '#base/records.ts';
import { PAGE_STATE_KEY } from '../access/page-access.ts';
import { AgentSchema } from '../document/agents.ts';
import { AppSpecSchema } from '../document/app-spec.ts';
import { CollectionSchema } from '../document/data.ts';
import { AppOperationSpecSchema } from '../document/operations.ts';
import { type DeclaredNames, expressionFault } from '../expression/faults.ts';
import { singleExpression, splitSegments } from '../expression/segments.ts';
import { findPlatformOperations, PLATFORM_OPERATION_FACTS } from '../platform-operations.ts';
import {
  BareExpression,
  DataTemplate,
  LinkTarget,
  OperationName,
  StatePath,
  WriteTarget,
} from '../primitives/strings.ts';
import { defOf, entryOf } from './schema-inspection.ts';

type Schema = z.core.$ZodType;

/** One line for each mistake in a valid document. */
export const authorHints = (document: unknown): string[] => new HintFinder(document).find();

/** Says what is wrong with a string, if anything. */
type StringCheck = (text: string) => string | undefined;

/** Strings that may contain "{{" but no expressions. */
const PLAIN_FIELDS: ReadonlySet<Schema> = new Set([CollectionSchema.shape.seed, AgentSchema.shape.persona]);

class HintFinder {
  readonly #document: unknown;
  readonly #pages: readonly string[];
  readonly #operations: readonly string[];
  readonly #stateKeys: Set<string>;
  readonly #data: DeclaredNames;
  readonly #checks: ReadonlyMap<Schema, StringCheck>;

  constructor(document: unknown) {
    const namesIn = (...path: string[]) => Object.keys(recordOf(fieldAt(document, ...path)));
    this.#document = document;
    this.#pages = namesIn('pages');
    this.#operations = [...namesIn('operations'), ...PLATFORM_OPERATION_FACTS.map(({ name }) => name)];
    this.#stateKeys = new Set([PAGE_STATE_KEY, ...namesIn('session', 'initialState')]);
    this.#data = {
      state: this.#stateKeys,
      collections: namesIn('data', 'collections'),
      queries: namesIn('data', 'queries'),
    };
    this.#checks = new Map<Schema, StringCheck>([
      [BareExpression, text => expressionFault(singleExpression(text) ?? text, this.#data)],
      [DataTemplate, text => (/\{\{|^\s*$/.test(text) ? this.#templateFault(text) : noData(text))],
      [StatePath, text => this.#placeFault(text, text.replace(/^state\./, ''))],
      [WriteTarget, text => this.#placeFault(text, text.replace(/^(?!state\.|\$)/, 'state.'))],
      [OperationName, text => this.#operationFault(text)],
      [LinkTarget, text => this.#linkFault(text)],
      [AppOperationSpecSchema.shape.body, text => this.#bodyFault(text)],
    ]);
  }

  find(): string[] {
    const visit = () => this.#visit(z.object(AppSpecSchema.fields), this.#document, []);
    // The first visit finds the keys of the state, which expressions before them may read.
    visit();
    return visit();
  }

  #visit(schema: Schema, value: unknown, path: readonly string[]): string[] {
    if (value === undefined || PLAIN_FIELDS.has(schema)) return [];
    const def = defOf(schema);
    switch (def.type) {
      case 'lazy':
        // Unlike `def.getter()`, this doesn't build the schema again.
        return this.#visit((schema as z.core.$ZodLazy)._zod.innerType, value, path);
      case 'optional':
      case 'nullable':
      case 'default':
        return this.#visit(def.innerType, value, path);
      case 'catch':
        if (!z.core.safeParse(def.innerType, value).success)
          return [`${path.join('.')} is ignored: this value is unknown`];
        return this.#visit(def.innerType, value, path);
      case 'union': {
        const option = optionFor(def, value);
        return option ? this.#visit(option, value, path) : [];
      }
      case 'array':
        return (value as unknown[]).flatMap((item, index) => this.#visit(def.element, item, [...path, `${index}`]));
      case 'record':
        return Object.entries(recordOf(value)).flatMap(([key, item]) =>
          this.#visit(def.valueType, item, [...path, key]),
        );
      case 'object': {
        const fields = Object.entries(recordOf(value)).flatMap(([key, item]) => {
          const field = ownField(def.shape, key);
          if (field) return this.#visit(field, item, [...path, key]);
          const names = Object.keys(def.shape);
          return `${[...path, key].join('.')} is ignored: ${suggest(key, names, `the fields here are ${names.join(', ')}`)}`;
        });
        return [...fields, ...this.#collectionFault(value, path)];
      }
      case 'string': {
        const check = entryOf(this.#checks, schema) ?? (text => this.#templateFault(text));
        const fault = check(value as string);
        return fault === undefined ? [] : [`${path.join('.')}: ${fault}`];
      }
      default:
        return this.#visitData(value, path);
    }
  }

  /** Parameters of operations hold templates at any depth. */
  #visitData(value: unknown, path: readonly string[]): string[] {
    if (typeof value === 'string') {
      const fault = this.#templateFault(value);
      return fault === undefined ? [] : [`${path.join('.')}: ${fault}`];
    }
    if (!Array.isArray(value) && !isPlainRecord(value)) return [];
    return Object.entries(value).flatMap(([key, item]) => this.#visitData(item, [...path, key]));
  }

  /** An insert into an unknown collection creates one that the pages can't read. */
  #collectionFault(call: unknown, path: readonly string[]): string[] {
    const name = textOf(fieldAt(call, 'params', 'collection'));
    const meant = nearest(name, this.#data.collections);
    const isKnown = meant === undefined || this.#data.collections.includes(name);
    if (isKnown || !textOf(fieldAt(call, 'operation')).startsWith('platform.db.')) return [];
    return [`${path.join('.')}.params.collection: "${name}" is unknown: did you mean "${meant}"?`];
  }

  #templateFault(text: string): string | undefined {
    const single = singleExpression(text);
    const sources = single === undefined ? splitSegments(text).expressions : [single];
    return sources.map(source => expressionFault(source, this.#data)).find(fault => fault !== undefined);
  }

  #placeFault(written: string, right: string): string | undefined {
    this.#stateKeys.add(right.replace(/^state\.|\..*/g, ''));
    return written === right ? undefined : `"${written}" loses the value: did you mean "${right}"?`;
  }

  #operationFault(name: string): string | undefined {
    if (this.#operations.includes(name)) return undefined;
    return `"${name}" is unknown: ${suggest(name, this.#operations, 'there is no operation of this name')}`;
  }

  #bodyFault(body: string): string | undefined {
    return findPlatformOperations(body)
      .map(name => this.#operationFault(name))
      .find(fault => fault !== undefined);
  }

  #linkFault(target: string): string | undefined {
    const pages = this.#pages;
    if (pages.includes(target) || /^(#|\/|[a-z][a-z\d+.-]*:)/i.test(target)) return undefined;
    return `"${target}" leads nowhere: ${suggest(target, pages, `the pages are ${pages.join(', ')}`)}`;
  }
}

const noData = (text: string): string => `"${text}" yields no data: did you mean "{{ ${text} }}"?`;

/** Trying the options of a discriminated union would validate a whole page once for each component type. */
function optionFor(union: z.core.$ZodUnionDef | z.core.$ZodDiscriminatedUnionDef, value: unknown): Schema | undefined {
  if (!('discriminator' in union)) return union.options.find(option => z.core.safeParse(option, value).success);
  const { discriminator, options } = union;
  const kind = recordOf(value)[discriminator];
  return options.find(option => option._zod.propValues?.[discriminator]?.has(kind as string));
}
