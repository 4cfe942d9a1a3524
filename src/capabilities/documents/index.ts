export { FILES_CONNECTION, FILES_CONNECTOR } from './connector.ts';
export { listGeneratedFiles } from './internal/generated-files.ts';
