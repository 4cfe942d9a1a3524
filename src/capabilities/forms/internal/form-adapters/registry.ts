import { ashbyAdapter } from './ashby/ashby-adapter.ts';
import type { FormAdapter } from './form-adapter.ts';
import { genericAdapter } from './generic/generic-adapter.ts';
import { greenhouseAdapter } from './greenhouse/greenhouse-adapter.ts';
import { legacyAdapter } from './legacy/legacy-adapter.ts';
import { leverAdapter } from './lever/lever-adapter.ts';

/** The first that knows a page reads it. */
export const FORM_ADAPTERS: readonly FormAdapter[] = [
  greenhouseAdapter,
  ashbyAdapter,
  leverAdapter,
  genericAdapter,
  legacyAdapter, // reads any page by its labels
];
