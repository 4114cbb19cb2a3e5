import { CONSOLE_ROUTES } from '../console/index.ts';
import type { Routes } from '../http.ts';
import { ACCOUNT_ROUTES } from './account.ts';
import { AGENT_ROUTES } from './agents.ts';
import { APP_ROUTES } from './apps.ts';
import { BUILDER_ROUTES } from './builder.ts';
import { OPERATION_ROUTES } from './operations.ts';
import { PACKAGE_ROUTES } from './packages.ts';
import { WEB_ROUTES } from './web.ts';

/** The first matching route wins. */
export const ROUTES: Routes = {
  ...ACCOUNT_ROUTES,
  ...AGENT_ROUTES,
  ...APP_ROUTES,
  ...BUILDER_ROUTES,
  ...CONSOLE_ROUTES,
  ...OPERATION_ROUTES,
  ...PACKAGE_ROUTES,
  ...WEB_ROUTES,
};
