export { PROFILE_CONNECTION, PROFILE_CONNECTOR } from './connector.ts';
