/** The user or guest on whose behalf a call runs. */
export interface CallerIdentity {
  readonly kind: 'user' | 'guest';
  readonly id: string;
}

/** Who pays for metered work. */
export interface MeterIdentity {
  /** "public" is the pool that pays for guests. */
  readonly owner: { readonly kind: 'user' | 'public'; readonly id: string };
  /** The owner pays on behalf of `viewer`. */
  readonly sponsored: boolean;
  readonly viewer: CallerIdentity | null;
  readonly planCode: string | null;
  /** Groups the usage of one agent turn. Absent for a standalone call. */
  readonly conversationTurnId?: string | undefined;
}
