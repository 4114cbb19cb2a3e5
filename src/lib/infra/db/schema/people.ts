// Accounts, referrals and user content that belongs to no app.
import { index, integer, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core';
import { belongsTo, flag, instant, json } from './columns.ts';

/**
 * `as const` keeps the literal values, from which the `plan` columns of users, subscriptions and
 * plan periods take their type. A new code also needs a look at the places that spell plans out:
 * `checkoutSessions.plan` and the per-plan counts in `dailyReports`. Removing a code leaves the
 * stored rows as they are.
 */
export const planCodes = ['free', 'pro', 'max'] as const;

/**
 * Many users can lack a username or referral code, since SQLite's unique indexes let nulls repeat.
 * The email index compares exact text, so addresses that differ only in case count as two. The
 * password columns may be null, so code that checks a password must expect an account without one.
 * `referredBy` is plain text, not a foreign key, so it can name something that is gone.
 */
export const users = sqliteTable(
  'users',
  {
    id: text('id').primaryKey(),
    email: text('email').notNull(),
    username: text('username'),
    displayName: text('display_name'),
    avatarPath: text('avatar_path'),
    avatarMime: text('avatar_mime'),
    avatarUpdatedAt: instant('avatar_updated_at'),
    role: text('role', { enum: ['user', 'admin'] })
      .notNull()
      .default('user'),
    plan: text('plan', { enum: planCodes }).notNull().default('free'),
    planSource: text('plan_source', { enum: ['provider', 'admin', 'grant'] }),
    planRenewsAt: instant('plan_renews_at'),
    paymentProvider: text('payment_provider'),
    paymentCustomerId: text('payment_customer_id'),
    passwordHash: text('password_hash'),
    passwordSalt: text('password_salt'),
    mustChangePassword: flag('must_change_password').notNull().default(false),
    emailVerifiedAt: instant('email_verified_at'),
    referralCode: text('referral_code'),
    referredBy: text('referred_by'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    uniqueIndex('users_email_unique').on(table.email),
    uniqueIndex('users_username_unique').on(table.username),
    uniqueIndex('users_referral_code_unique').on(table.referralCode),
  ],
);

/**
 * A user can be referred only once, whoever the referrer is, while one referrer can have many
 * rows. Each side has its own grant id, null until it is filled in. Nothing in the table ties
 * `status` to `activatedAt`, so both have to be written together.
 */
export const referrals = sqliteTable(
  'referrals',
  {
    id: text('id').primaryKey(),
    referrerId: text('referrer_id').notNull(),
    referredUserId: text('referred_user_id').notNull(),
    code: text('code').notNull(),
    status: text('status', { enum: ['pending', 'activated'] })
      .notNull()
      .default('pending'),
    referrerGrantId: text('referrer_grant_id'),
    referredGrantId: text('referred_grant_id'),
    createdAt: instant('created_at').notNull(),
    activatedAt: instant('activated_at'),
  },
  table => [
    uniqueIndex('referrals_referred_user_unique').on(table.referredUserId),
    index('referrals_referrer_idx').on(table.referrerId, table.createdAt),
  ],
);

/**
 * One row has room for one user, so a code works once and is unused while `usedByUserId` is null.
 * No constraint stops a later write from replacing that user, so a claim should test for null in
 * the same update.
 */
export const inviteCodes = sqliteTable(
  'invite_codes',
  {
    id: text('id').primaryKey(),
    ownerId: text('owner_id').notNull(),
    code: text('code').notNull(),
    usedByUserId: text('used_by_user_id'),
    usedAt: instant('used_at'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    uniqueIndex('invite_codes_code_unique').on(table.code),
    index('invite_codes_owner_idx').on(table.ownerId, table.createdAt),
  ],
);

/**
 * `otpVerifiedAt` is required, so an entry can be inserted only once there is a verification time
 * to store. An email has one entry whatever its status: a rejected one still blocks a second
 * insert. Deleting the reviewer clears `reviewedBy` but keeps the decision.
 */
export const waitlistEntries = sqliteTable(
  'waitlist_entries',
  {
    id: text('id').primaryKey(),
    email: text('email').notNull(),
    description: text('description').notNull(),
    otpVerifiedAt: instant('otp_verified_at').notNull(),
    status: text('status', { enum: ['pending', 'approved', 'rejected'] })
      .notNull()
      .default('pending'),
    reviewerNote: text('reviewer_note'),
    approvedAt: instant('approved_at'),
    invitedAt: instant('invited_at'),
    reviewedBy: text('reviewed_by').references(() => users.id, { onDelete: 'set null' }),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
  },
  table => [
    uniqueIndex('waitlist_entries_email_unique').on(table.email),
    index('waitlist_entries_status_idx').on(table.status, table.createdAt),
  ],
);

/**
 * The email is a copy held beside `userId`, so it doesn't follow a later change to the account.
 * Both indexes end in `createdAt`, which gives one user's entries, or all open ones, in order of
 * time.
 */
export const feedbackEntries = sqliteTable(
  'feedback_entries',
  {
    id: text('id').primaryKey(),
    userId: belongsTo('user_id', () => users.id),
    email: text('email').notNull(),
    locale: text('locale'),
    pageUrl: text('page_url'),
    context: json('context'),
    message: text('message').notNull(),
    status: text('status', { enum: ['open', 'closed'] })
      .notNull()
      .default('open'),
    createdAt: instant('created_at').notNull(),
  },
  table => [
    index('feedback_entries_user_idx').on(table.userId, table.createdAt),
    index('feedback_entries_status_idx').on(table.status, table.createdAt),
  ],
);

/**
 * The slug is unique across drafts and unlisted posts too, so a draft already reserves its
 * address. `unlisted` is separate from `status`: a public list has to test both. `publishedAt` may
 * be null, and SQLite sorts nulls before any date in ascending order.
 */
export const blogPosts = sqliteTable(
  'blog_posts',
  {
    id: text('id').primaryKey(),
    slug: text('slug').notNull(),
    title: text('title').notNull(),
    excerpt: text('excerpt').notNull(),
    content: text('content').notNull(),
    category: text('category', { enum: ['product', 'engineering', 'design'] }).notNull(),
    authorName: text('author_name').notNull(),
    coverHue: integer('cover_hue').notNull().default(333),
    status: text('status', { enum: ['draft', 'published'] })
      .notNull()
      .default('draft'),
    unlisted: flag('unlisted').notNull().default(false),
    publishedAt: instant('published_at'),
    createdAt: instant('created_at').notNull(),
    updatedAt: instant('updated_at').notNull(),
    defaultLocale: text('default_locale'),
    translations: json('translations'),
  },
  table => [
    uniqueIndex('blog_posts_slug_unique').on(table.slug),
    index('blog_posts_status_idx').on(table.status, table.publishedAt),
  ],
);
