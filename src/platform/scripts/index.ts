export { scriptEntries } from './internal/script-entries.ts';
export { ScriptService } from './internal/script-service.ts';
