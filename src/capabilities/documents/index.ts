export { FILES_CONNECTION, FILES_CONNECTOR } from './connector.ts';
