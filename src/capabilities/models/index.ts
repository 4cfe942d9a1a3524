export { AI_CONNECTOR } from './connector.ts';
export { install } from './internal/install.ts';
