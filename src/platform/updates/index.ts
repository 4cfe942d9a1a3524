export { install } from './internal/install.ts';
export { evaluateReleasePreflight, formatPreflightReport } from './internal/release-preflight.ts';
