import type { FormAdapter } from './form-adapter.ts';
import { genericAdapter } from './generic/generic-adapter.ts';
import { legacyAdapter } from './legacy/legacy-adapter.ts';

/** The first that knows a page reads it. */
export const FORM_ADAPTERS: readonly FormAdapter[] = [genericAdapter, legacyAdapter];
