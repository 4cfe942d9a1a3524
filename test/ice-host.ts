/** Loaded into the program before anything else, it allows the host `ICE_HOST` to help live pictures on their way. */
import { BUILD_SETTINGS } from '../src/platform/config/internal/build-settings.ts';

const { ICE_HOST: host } = process.env;
if (host) BUILD_SETTINGS.iceHosts = { stun: host, turn: host };
