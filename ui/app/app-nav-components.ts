import { type ComponentType, lazy } from 'react';

/** The navigation columns that stand beside the views of an app, by app id. */
export const APP_NAV_COMPONENTS = new Map<string, ComponentType>([
  ['profile', lazy(async () => ({ default: (await import('../profile/profile-app-nav.tsx')).ProfileAppNav }))],
]);
