import type { ComponentType } from 'react';

/** The navigation columns that stand beside the views of an app, by app id. */
export const APP_NAV_COMPONENTS: Partial<Record<string, ComponentType>> = {};
