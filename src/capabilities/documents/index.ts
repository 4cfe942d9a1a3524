export { FILES_CONNECTION, FILES_CONNECTOR } from './connector.ts';
export { listGeneratedFiles, soleFiles } from './internal/generated-files.ts';
