export { peerConnectionSwitches, testModeFromEnv } from './boot.ts';
export { compose } from './compose.ts';
