export { SCHEDULE_CONNECTOR, SCRIPT_CONNECTOR } from './connector.ts';
export { installScriptCapabilities, type ScriptCapabilities } from './internal/install-script-capabilities.ts';
