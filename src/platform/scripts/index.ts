export { ScriptService } from './internal/script-service.ts';
