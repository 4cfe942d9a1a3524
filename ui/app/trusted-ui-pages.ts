import { type ComponentType, lazy } from 'react';
import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';

/** The pages of the interface that show views of built-in apps, by module name. */
export const TRUSTED_UI_PAGES: Partial<Record<string, ComponentType<{ client: AppClient }>>> = {
  'profile.main': lazy(async () => ({ default: (await import('../profile/profile-app-view.tsx')).ProfileAppView })),
  'schedules.main': lazy(async () => ({ default: (await import('../schedules/schedules-page.tsx')).SchedulesPage })),
};
