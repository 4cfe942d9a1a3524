export { compose } from './compose.ts';
export { peerConnectionSwitches, testModeFromEnv } from './start/boot.ts';
