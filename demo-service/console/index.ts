// The app management routes that the Builder's panels call through the host's cloud proxy.
import type { Routes } from '../http.ts';
import { APP_RECORD_ROUTES } from './app-record.ts';
import { ENVIRONMENT_ROUTES } from './environment.ts';
import { MEMBER_ROUTES } from './members.ts';
import { SCHEDULE_ROUTES } from './schedules.ts';
import { SHARE_LINK_ROUTES } from './share-links.ts';
import { VERSION_ROUTES } from './versions.ts';

export const CONSOLE_ROUTES: Routes = {
  ...APP_RECORD_ROUTES,
  ...ENVIRONMENT_ROUTES,
  ...MEMBER_ROUTES,
  ...SCHEDULE_ROUTES,
  ...SHARE_LINK_ROUTES,
  ...VERSION_ROUTES,
};
