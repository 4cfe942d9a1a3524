export { AI_CONNECTOR } from './connector.ts';
