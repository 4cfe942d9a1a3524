export { FILESYSTEM_CONNECTIONS, FILESYSTEM_CONNECTOR, filesystemConnection } from './connector.ts';
export { install } from './internal/install.ts';
export type { SourceAppPort, SourceFiles } from './internal/source-app-entries.ts';
