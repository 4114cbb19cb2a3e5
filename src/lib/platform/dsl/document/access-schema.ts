import { z } from 'zod';
import { LocalizableString } from '../primitives/localizable.ts';

/** Who may do something: anybody, any signed-in viewer, the app's author, or the holders of one of the listed roles. */
export const AccessSubjectSchema = z.union([z.enum(['everyone', 'signedIn', 'owner']), z.array(z.string()).min(1)]);
export type AccessSubject = z.infer<typeof AccessSubjectSchema>;

const Subject = AccessSubjectSchema.optional();

export const CollectionAccessSchema = z.object({
  read: Subject,
  create: Subject,
  update: Subject,
  delete: Subject,
  /** Who may ask for every viewer's partition of a per-user collection at once; absent means nobody. */
  allOwners: Subject,
  /** The field of a shared collection that names users who may read and update a row despite the rules. */
  assignee: z.string().optional(),
});
export type CollectionAccess = z.infer<typeof CollectionAccessSchema>;

export const OperationAccessSchema = z.object({
  /** Who may call the operation directly; calls from other operations are not checked. */
  callers: Subject,
  /** "app" skips the collection rules for the operation and for all it calls; absent means "caller". */
  runAs: z.enum(['caller', 'app']).optional(),
});

export const AppAccessSchema = z.object({
  roles: z
    .array(z.object({ id: z.string(), label: LocalizableString, description: LocalizableString.optional() }))
    .default([]),
  /** Roles that every signed-in viewer holds. */
  defaultRoles: z.array(z.string()).optional(),
  collections: z.record(z.string(), CollectionAccessSchema).optional(),
  operations: z.record(z.string(), OperationAccessSchema).optional(),
  pages: z.record(z.string(), AccessSubjectSchema).optional(),
});
export type AppAccess = z.infer<typeof AppAccessSchema>;
