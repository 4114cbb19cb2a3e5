// Every platform table. Table and column names are the camel case of those in the database.
export * from './schema/access.ts';
export * from './schema/activity.ts';
export * from './schema/app-data.ts';
export * from './schema/apps.ts';
export * from './schema/credits.ts';
export * from './schema/payments.ts';
export * from './schema/people.ts';
export * from './schema/providers.ts';
export * from './schema/reviews.ts';
export * from './schema/service.ts';
export * from './schema/sign-in.ts';
export * from './schema/skills.ts';
export * from './schema/transcripts.ts';
