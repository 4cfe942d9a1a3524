export { DATABASE_CONNECTOR } from './connector.ts';
export type { CollectionService } from './internal/collection-service.ts';
export type { CollectionRecord } from './internal/collection-table.ts';
export { install } from './internal/install.ts';
export { DATABASE_TOOLS } from './internal/table-tools.ts';
