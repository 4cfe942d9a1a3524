export { ZIVRA_CONNECTION, ZIVRA_CONNECTOR } from './connector.ts';
