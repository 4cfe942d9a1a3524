import type { ComponentType } from 'react';
import type { AppClient } from '../../src/shared/sdk/client/app-client.ts';

/** The navigation columns that stand beside the views of an app, by app id. */
export const APP_NAV_COMPONENTS: Partial<Record<string, ComponentType>> = {};

/** The pages of the interface that show views of built-in apps, by module name. */
export const TRUSTED_UI_PAGES: Partial<Record<string, ComponentType<{ client: AppClient }>>> = {};
