// For the marketplace's service too, which has neither windows nor databases and must judge packages by the same rules.
export { parseAppZip } from './internal/app-zip.ts';
