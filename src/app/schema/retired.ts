// Tables of features that no longer exist. Children go first, so that the foreign keys that remain stay valid.

export const RETIRED_PROFILE_TABLES = dropTables('learned_fields');

export const RETIRED_APP_TABLES = dropTables(
  'applications',
  'cover_letters',
  'resumes',
  'jobs',
  'adjustment_requests',
  'order_protection',
  'orders',
  'item_probes',
  'price_points',
  'watched_items',
  'scrape_instructions',
);

function dropTables(...names: string[]): string {
  return names.map((name) => `DROP TABLE IF EXISTS ${name};`).join('\n');
}
