// An app's record: reading it, changing its fields, icon and runtime appearance, and deleting the app.
import { z } from 'zod';
import { pickAppDescription, pickAppName } from '#i18n/localized.ts';
import { MAX_APP_ICON_BYTES } from '#modules/apps/icon.ts';
import { APP_CATEGORIES } from '#platform/dsl/app-categories.ts';
import { SHELL_SCHEME_IDS } from '#platform/dsl/document/design-ids.ts';
import { SessionSchema } from '#platform/dsl/document/session.ts';
import {
  APP_ICON_TYPES,
  type AppRecord,
  type AppWorkspace,
  DELETE_CONFIRM_KEYWORD,
  MAX_APP_FIELD_LENGTHS,
  type RuntimeAppearanceReply,
} from '#rarezaz/shared/app-console.ts';
import { type Routes, refuse, withOwnApp } from '../http.ts';
import type { ServiceApp, ServiceState } from '../service-state.ts';

/**
 * A field that wasn't sent stays absent from the result instead of becoming undefined, so
 * spreading the result over the profile changes only what was sent. A null category is a value and
 * clears the stored one.
 */
const FieldsSchema = z.object({
  name: z.string().trim().min(1).max(MAX_APP_FIELD_LENGTHS.name).exactOptional(),
  description: z.string().trim().max(MAX_APP_FIELD_LENGTHS.description).exactOptional(),
  category: z.enum(APP_CATEGORIES).nullable().exactOptional(),
  slug: z.string().trim().toLowerCase().exactOptional(),
  iconEmoji: z.string().min(1).max(16).exactOptional(),
  visibility: z.enum(['public', 'private']).exactOptional(),
  isOpenSource: z.boolean().exactOptional(),
});

const AppearanceSchema = z.object({
  sessionMode: SessionSchema.shape.mode,
  shellScheme: z.enum(SHELL_SCHEME_IDS).nullish(),
  unlockSessionMode: z.literal(true).optional(),
});

const MIN_SLUG_LENGTH = 3;
const RESERVED_SLUGS = new Set(['admin', 'api', 'new', 'settings']);

export const APP_RECORD_ROUTES: Routes = {
  'GET /api/apps/:appId/workspace': withOwnApp(
    (app, { user }, { publicSharing, remixEnabled }): AppWorkspace => ({
      app: appRecord(app),
      currentVersionNumber: app.versions.length,
      publishedVersionNumber: app.published?.versionNumber ?? null,
      ownerUsername: user?.username ?? null,
      publicSharing,
      remixEnabled,
    }),
  ),
  'PATCH /api/apps/:appId': withOwnApp((app, call, service) => {
    // One body carries both the record's fields and the appearance, and each schema drops the
    // other's keys. Both are parsed and the fields checked before the first assignment, so a
    // refused request changes nothing.
    const fields = FieldsSchema.parse(call.json());
    const appearance = AppearanceSchema.parse(call.json());
    const refusal = refuseFields(app, fields, service);
    if (refusal) return refusal;
    // The later spreads add what a field brings with it: the first accepted slug is final, an
    // emoji replaces an image, and a private app can't stay open source.
    app.profile = {
      ...app.profile,
      ...fields,
      ...(fields.slug && { slugLocked: true }),
      ...(fields.iconEmoji && { iconImageUrl: null }),
      ...(fields.visibility === 'private' && { isOpenSource: false }),
    };
    return changeAppearance(app, appearance, service);
  }),
  'DELETE /api/apps/:appId': withOwnApp((app, call, { apps }) => {
    // Throws unless the body repeats the keyword, so it has to come before the deletion.
    z.object({ confirm: z.literal(DELETE_CONFIRM_KEYWORD) }).parse(call.json());
    apps.delete(app.id);
    return { ok: true };
  }),
  'POST /api/apps/:appId/icon': withOwnApp(async (app, { body, headers }) => {
    // `Response` serves as the parser for the multipart body. It needs the request's own headers,
    // because the content type names the boundary between the parts.
    const form = await new Response(new Uint8Array(body), { headers }).formData();
    const file = z.file().min(1).max(MAX_APP_ICON_BYTES).mime(APP_ICON_TYPES).parse(form.get('file'));
    // The pages' content security policy allows images only over HTTPS, which this service doesn't have.
    const iconImageUrl = `data:${file.type};base64,${(await file.bytes()).toBase64()}`;
    // An app has an image or an emoji, not both, so each clears the other.
    app.profile = { ...app.profile, iconImageUrl, iconEmoji: null };
    return { iconImageUrl };
  }),
  'DELETE /api/apps/:appId/icon': withOwnApp(app => {
    app.profile = { ...app.profile, iconImageUrl: null, iconEmoji: null };
    return { ok: true };
  }),
};

/**
 * Defaults come first, then what the owner has set, then values that the profile can't override.
 * An empty description from the owner becomes null and doesn't fall back to the document's; only
 * an unset one does.
 */
export function appRecord({ id, spec: { meta }, profile, published, members, memberSettings }: ServiceApp): AppRecord {
  return {
    id,
    name: pickAppName(meta),
    category: null,
    iconImageUrl: null,
    iconEmoji: null,
    slug: id,
    slugLocked: false,
    visibility: 'private',
    isOpenSource: false,
    viewCount: 0,
    forkCount: 0,
    ...profile,
    description: (profile.description ?? pickAppDescription(meta)) || null,
    published: published !== undefined,
    ownerRoles: memberSettings.ownerRoles,
    memberRequests: [...members.values()].filter(({ status }) => status === 'requested').length,
  };
}

function refuseFields(app: ServiceApp, fields: z.infer<typeof FieldsSchema>, service: ServiceState): Response | null {
  // Tests for undefined, not for truth, so that an empty slug is still checked and gets its own
  // code.
  const slugCode = fields.slug !== undefined && slugRefusalCode(app, fields.slug, service);
  if (slugCode) return refuse(400, 'This slug cannot be used', slugCode);
  if (fields.visibility === 'public' && !service.publicSharing) {
    return refuse(403, 'Public sharing is turned off', 'public_restricted');
  }
  // The visibility in the request counts before the stored one. With sharing on, a private app may
  // thus send `public` and `isOpenSource` together, but `isOpenSource` alone is refused. An app
  // that never set its visibility counts as private.
  if (fields.isOpenSource && (fields.visibility ?? app.profile.visibility) !== 'public') {
    return refuse(400, 'Only a public app can be remixed');
  }
  return null;
}

/**
 * The first rule that fails gives the code, so a locked app gets `slug_already_set` even for its
 * current slug. `ab` is too short, while `ab-` is long enough but invalid, as it must end in a
 * letter or digit.
 */
function slugRefusalCode(app: ServiceApp, slug: string, { apps }: ServiceState): string | null {
  if (app.profile.slugLocked) return 'slug_already_set';
  if (slug === '') return 'slug_required';
  if (slug.length < MIN_SLUG_LENGTH) return 'slug_too_short';
  if (slug.length > MAX_APP_FIELD_LENGTHS.slug) return 'slug_too_long';
  if (!/^[a-z0-9][a-z0-9_-]*[a-z0-9]$/.test(slug)) return 'slug_invalid';
  if (RESERVED_SLUGS.has(slug)) return 'slug_reserved';
  // Slugs are unique per owner, not across the service. Comparing whole records includes apps
  // without a slug of their own, whose id stands in for it.
  const isTaken = apps
    .values()
    .some(other => other !== app && other.ownerId === app.ownerId && appRecord(other).slug === slug);
  return isTaken ? 'slug_taken' : null;
}

/** The runtime appearance is part of the document, so a change makes a new version. */
function changeAppearance(
  app: ServiceApp,
  { sessionMode, shellScheme, unlockSessionMode }: z.infer<typeof AppearanceSchema>,
  service: ServiceState,
): RuntimeAppearanceReply {
  // Both are replaced, never mutated, so that the comparison by identity below can tell whether
  // something changed.
  let { session } = app.spec;
  let { shell } = app.spec.meta;
  if (sessionMode) session = { scope: 'app', ...session, mode: sessionMode, modeSource: 'user' };
  // Comes after the mode is set: a request with both keeps the new mode but ends with the source
  // `llm`.
  if (unlockSessionMode && session?.modeSource === 'user') session = { ...session, modeSource: 'llm' };
  // Undefined leaves the scheme alone, null removes it, and an id sets it.
  if (shellScheme !== undefined) shell = shellScheme ? { scheme: shellScheme, source: 'user' } : undefined;
  // A request with record fields alone ends here without a new version. Sending the mode that is
  // already set does make one, since it builds a new object.
  if (session === app.spec.session && shell === app.spec.meta.shell) return { session, shell };
  const spec = { ...app.spec, session, meta: { ...app.spec.meta, shell } };
  const { versionNumber } = service.saveDraft(app, spec, 'settings');
  return { session, shell, version: { versionNumber } };
}
