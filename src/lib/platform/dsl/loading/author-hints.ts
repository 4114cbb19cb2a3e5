// Finds what validation lets pass although it does nothing, or not what the writer of the document meant.
import { z } from 'zod';
import { nearest, suggest } from '#base/nearest.ts';
import { fieldAt, isPlainRecord, ownField, recordOf, textOf } from '#base/records.ts';
import { PAGE_STATE_KEY } from '../access/page-access.ts';
import {
  hasRarezazPermission,
  permissionDeclarationHint,
  RAREZAZ_OP_PERMISSIONS,
  type RarezazPermissionKind,
  specTarget,
} from '../access/permissions.ts';
import { AgentSchema } from '../document/agents.ts';
import type { AppMeta } from '../document/app-meta.ts';
import { AppSpecSchema } from '../document/app-spec.ts';
import { CollectionSchema } from '../document/data.ts';
import { AppOperationSpecSchema } from '../document/operations.ts';
import { type DeclaredNames, expressionFault } from '../expression/faults.ts';
import { singleExpression, splitSegments } from '../expression/segments.ts';
import { findPlatformOperations, PLATFORM_OPERATION_FACTS } from '../platform-operations.ts';
import {
  AgentName,
  AssetName,
  AssetOrUrl,
  BareExpression,
  DataTemplate,
  LinkTarget,
  LinkTemplate,
  OperationName,
  ScopePath,
  StatePath,
  WriteTarget,
} from '../primitives/strings.ts';
import { defOf, entryOf } from './schema-inspection.ts';

type Schema = z.core.$ZodType;

/** One line for each mistake in a valid document with these assets. */
export const authorHints = (document: unknown, assets: readonly string[] = []): string[] =>
  new HintFinder(document, assets).find();

/** Says what is wrong with a string, if anything. */
type StringCheck = (text: string) => string | undefined;

/** Strings that may contain "{{" but no expressions. */
const PLAIN_FIELDS: ReadonlySet<Schema> = new Set([CollectionSchema.shape.seed, AgentSchema.shape.persona]);

/** A template, a URL, or the id of an uploaded file. */
const NO_ASSET = /\{\{|:|^\/|^[\da-f-]{36}$/i;

/**
 * Walks the document and its schema in step, and lets the schema object found at a string decide
 * which check judges it. The constructor collects the declared names; the walk then adds the state
 * keys that it meets, so an instance belongs to one document.
 */
class HintFinder {
  readonly #document: unknown;
  readonly #pages: readonly string[];
  readonly #operations: readonly string[];
  readonly #agents: readonly string[];
  readonly #assets: readonly string[];
  /**
   * The same set object is `#data.state`, so a key that `#placeFault` adds here is at once visible
   * to the checks of expressions. Replacing the set instead of adding to it would cut that link.
   */
  readonly #stateKeys: Set<string>;
  readonly #data: DeclaredNames;
  readonly #checks: ReadonlyMap<Schema, StringCheck>;

  constructor(document: unknown, assets: readonly string[]) {
    const namesIn = (...path: string[]) => Object.keys(recordOf(fieldAt(document, ...path)));
    this.#document = document;
    this.#pages = namesIn('pages');
    this.#operations = [...namesIn('operations'), ...PLATFORM_OPERATION_FACTS.map(({ name }) => name)];
    this.#agents = namesIn('agents');
    this.#assets = assets;
    this.#stateKeys = new Set([PAGE_STATE_KEY, ...namesIn('session', 'initialState')]);
    this.#data = {
      state: this.#stateKeys,
      collections: namesIn('data', 'collections'),
      queries: namesIn('data', 'queries'),
      fieldsOf: collection => namesIn('data', 'collections', collection, 'schema'),
    };
    // `right` is what the text should have been. A state path drops the prefix: "{{
    // state.draft.name }}" becomes "draft.name". A write target must have it: "draft" becomes
    // "state.draft", while a "$" at the start is left alone. `#placeFault` then compares it with
    // the text as written. A data template without "{{" is reported unless it is blank.
    this.#checks = new Map<Schema, StringCheck>([
      [BareExpression, text => expressionFault(singleExpression(text) ?? text, this.#data)],
      [DataTemplate, text => (/\{\{|^\s*$/.test(text) ? this.#templateFault(text) : noData(text))],
      [StatePath, text => this.#placeFault(text, withoutBraces(text).replace(/^state\./, ''))],
      [WriteTarget, text => this.#placeFault(text, withoutBraces(text).replace(/^(?!state\.|\$)/, 'state.'))],
      [ScopePath, text => pathFault(text, withoutBraces(text))],
      [OperationName, text => this.#operationFault(text)],
      [AgentName, text => unknownName(text, this.#agents, 'declare it in `agents`')],
      [LinkTarget, text => this.#linkFault(text)],
      [LinkTemplate, text => (text.includes('{{') ? this.#templateFault(text) : this.#linkFault(text))],
      [AssetName, text => this.#assetFault(text)],
      [AssetOrUrl, text => (NO_ASSET.test(text) ? this.#templateFault(text) : this.#assetFault(text))],
      [AppOperationSpecSchema.shape.body, text => this.#bodyFault(text)],
    ]);
  }

  find(): string[] {
    const visit = () => this.#visit(z.object(AppSpecSchema.fields), this.#document, []);
    // The first visit finds the keys of the state, which expressions before them may read.
    visit();
    // Returns the lines of this visit alone: those of the first were judged with a set of keys
    // that was still growing.
    return visit();
  }

  /**
   * Expects a document that has passed validation, since the casts below rely on the schema for
   * the kind of value. Wrappers such as `optional` pass the path on unchanged; arrays, records and
   * objects append one step, which gives paths such as "pages.home.children.0.bindTo".
   */
  #visit(schema: Schema, value: unknown, path: readonly string[]): string[] {
    // The plain fields are looked up before wrappers are opened, because the set holds the schemas
    // exactly as the two shapes declare them.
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
        // Validation lets a bad value pass here by putting the fallback in its place, so the inner
        // schema has to be tried again on the raw value to notice it.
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
        // Goes through the keys of the value, not those of the shape: a misspelled key turns up
        // that way, and a field left out yields no line.
        const fields = Object.entries(recordOf(value)).flatMap(([key, item]) => {
          const field = ownField(def.shape, key);
          if (field) return this.#visit(field, item, [...path, key]);
          const names = Object.keys(def.shape);
          return `${[...path, key].join('.')} is ignored: ${suggest(key, names, `the fields here are ${names.join(', ')}`)}`;
        });
        return [...fields, ...this.#collectionFault(value, path)];
      }
      case 'string': {
        // `entryOf` also searches the schemas from which this one was copied, so a described copy
        // of `StatePath` keeps its check. A string without an entry is treated as a template.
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
    // Without a near name, the call passes even though the collection is unknown, because an
    // insert may create it. With "tasks" declared and returned by `nearest` for "taks", the line
    // proposes "tasks".
    const isKnown = meant === undefined || this.#data.collections.includes(name);
    if (isKnown || !textOf(fieldAt(call, 'operation')).startsWith('platform.db.')) return [];
    return [`${path.join('.')}.params.collection: "${name}" is unknown: did you mean "${meant}"?`];
  }

  #templateFault(text: string): string | undefined {
    const single = singleExpression(text);
    // A text that is one whole expression is checked as such; otherwise the expressions between
    // the plain parts are checked in order, and the first fault wins.
    const sources = single === undefined ? splitSegments(text).expressions : [single];
    return sources.map(source => expressionFault(source, this.#data)).find(fault => fault !== undefined);
  }

  #placeFault(written: string, right: string): string | undefined {
    // Leaves the top-level key: "state.draft.name" and "draft.name" both give "draft". It is added
    // even when the path is faulty, and in its corrected form, so that expressions reading it
    // aren't reported as well.
    this.#stateKeys.add(right.replace(/^state\.|\..*/g, ''));
    return pathFault(written, right);
  }

  #operationFault(name: string): string | undefined {
    return unknownName(name, this.#operations, 'there is no operation of this name') ?? this.#permissionFault(name);
  }

  /** The operations on the person's machine refuse to run without it. */
  #permissionFault(name: string): string | undefined {
    const kind = ownField<RarezazPermissionKind>(RAREZAZ_OP_PERMISSIONS, name);
    if (kind === undefined) return undefined;
    const meta = recordOf(fieldAt(this.#document, 'meta')) as Partial<AppMeta>;
    if (specTarget(meta) !== 'rarezaz') return `"${name}" needs meta.target: "rarezaz"`;
    if (hasRarezazPermission(meta.rarezaz?.permissions, kind)) return undefined;
    return `"${name}" needs ${permissionDeclarationHint(kind)}`;
  }

  #assetFault(name: string): string | undefined {
    // An empty name passes, so a link of "asset:" alone yields no line.
    if (name === '' || this.#assets.includes(name)) return undefined;
    return `the document's folder, such as plants/ for plants.json, has no file "${name}"`;
  }

  #bodyFault(body: string): string | undefined {
    return findPlatformOperations(body)
      .map(name => this.#operationFault(name))
      .find(fault => fault !== undefined);
  }

  #linkFault(target: string): string | undefined {
    const pages = this.#pages;
    // Takes the name up to a "?": "asset: plan.pdf?x=1" gives "plan.pdf". This must come before
    // the test of schemes below, which "asset:" would pass without a look at the file.
    const [, asset] = /^asset:\s*([^?]*)/.exec(target) ?? [];
    if (asset !== undefined) return this.#assetFault(asset.trim());
    if (pages.includes(target) || /^(#|\/|[a-z][a-z\d+.-]*:)/i.test(target)) return undefined;
    return `"${target}" leads nowhere: ${suggest(target, pages, `the pages are ${pages.join(', ')}`)}`;
  }
}

/** The path that "{{ state.path }}" or "{{ path }}" was meant to be. What names a row's field is returned as it is. */
const withoutBraces = (path: string): string =>
  /^\{\{\s*(?:state\.)?((?!(?:state|this|collection|query)\b)[a-z]\w*(?:\.\w+)*)\s*\}\}$/i.exec(path)?.[1] ?? path;

function pathFault(written: string, right: string): string | undefined {
  // `right` still has braces when `withoutBraces` found more than a plain path, or a row's field
  // as in "{{ this.title }}". The second test reads `written`, because a write target "this.title"
  // has become "state.this.title" in `right`.
  const reason = right.includes('{{')
    ? 'a path has no {{ }}'
    : /^this\b/.test(written) && 'a path leads into the state';
  if (reason)
    return `${reason}, so "${written}" is always the same place: to edit one of several rows, copy it to a place such as "row", and save it with platform.db.update`;
  return written === right ? undefined : `"${written}" loses the value: did you mean "${right}"?`;
}

function unknownName(name: string, names: readonly string[], otherwise: string): string | undefined {
  return names.includes(name) ? undefined : `"${name}" is unknown: ${suggest(name, names, otherwise)}`;
}

const noData = (text: string): string => `"${text}" yields no data: did you mean "{{ ${text} }}"?`;

/** Trying the options of a discriminated union would validate a whole page once for each component type. */
function optionFor(union: z.core.$ZodUnionDef | z.core.$ZodDiscriminatedUnionDef, value: unknown): Schema | undefined {
  // The first option that accepts the value wins, so the order of the options matters when several
  // would.
  if (!('discriminator' in union)) return union.options.find(option => z.core.safeParse(option, value).success);
  const { discriminator, options } = union;
  const kind = recordOf(value)[discriminator];
  // A kind that no option lists gives undefined, and the caller then skips the value.
  return options.find(option => option._zod.propValues?.[discriminator]?.has(kind as string));
}
