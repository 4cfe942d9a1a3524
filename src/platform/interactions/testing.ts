import { INTERACTIONS_BASELINE_SCHEMA, INTERACTIONS_MIGRATION } from './schema.ts';

/** The tables as they are after every migration. */
export const INTERACTIONS_SCHEMA = INTERACTIONS_BASELINE_SCHEMA + INTERACTIONS_MIGRATION;
