// Kinds of strings by how they are read. `authorHints` and the reference recognize a field's kind by identity.
import { z } from 'zod';

/** May contain `{{ }}` segments. A string that is one whole `{{ }}` yields a value of any type. */
export const Template = z.string();
/** One whole `{{ }}` that yields a list or a record. Any other string yields nothing. */
export const DataTemplate = z.string();
/** One expression. Braces around it are optional. */
export const BareExpression = z.string();
/** A dotted path into the state of the session, without a leading "state.". */
export const StatePath = z.string();
/** Where an action's result goes: "state.path", or "$name" in the scope of the action list. */
export const WriteTarget = z.string();
/** A dotted path into the scope of the action list, which expressions read as `$`. */
export const ScopePath = z.string();
/** The key of a page, "#" and an anchor, "asset:" and a name, or a URL. Not a template. */
export const LinkTarget = z.string();
/** Like a `LinkTarget`, but may contain `{{ }}` segments. */
export const LinkTemplate = z.string();
/** The name of one of the app's assets. Not a template. */
export const AssetName = z.string();
/** The name of an asset, a URL, or the id of an uploaded file. May contain `{{ }}` segments. */
export const AssetOrUrl = z.string();
/** The key of one of the `agents`. */
export const AgentName = z.string();
/** A built-in operation, or one of the app's own. */
export const OperationName = z.string();
