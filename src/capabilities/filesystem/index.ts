export { FILESYSTEM_CONNECTIONS, FILESYSTEM_CONNECTOR, filesystemConnection } from './connector.ts';
