import { ZIVRA_CONNECTION, ZIVRA_CONNECTOR } from '../capabilities/app-control/index.ts';
import { BROWSER_CONNECTION, BROWSER_CONNECTOR } from '../capabilities/browser/index.ts';
import { APPLE_CALENDAR_CONNECTOR } from '../capabilities/calendar/index.ts';
import { CLIPBOARD_CONNECTION, CLIPBOARD_CONNECTOR } from '../capabilities/clipboard/index.ts';
import { CLOCK_CONNECTION, CLOCK_CONNECTOR } from '../capabilities/clock/index.ts';
import { DATABASE_CONNECTOR } from '../capabilities/database/index.ts';
import { FILES_CONNECTION, FILES_CONNECTOR } from '../capabilities/documents/index.ts';
import { FILESYSTEM_CONNECTIONS, FILESYSTEM_CONNECTOR } from '../capabilities/filesystem/index.ts';
import { GOOGLE_CONNECTORS } from '../capabilities/google/index.ts';
import { APPLE_HEALTH_CONNECTOR } from '../capabilities/health/index.ts';
import { AI_CONNECTOR } from '../capabilities/models/index.ts';
import { NOTIFICATIONS_CONNECTION, NOTIFICATIONS_CONNECTOR } from '../capabilities/notifications/index.ts';
import { PROFILE_CONNECTION, PROFILE_CONNECTOR } from '../capabilities/profile/index.ts';
import { SCHEDULE_CONNECTOR, SCRIPT_CONNECTOR } from '../capabilities/scripts/index.ts';
import { WEB_CONNECTION, WEB_CONNECTOR } from '../capabilities/web/index.ts';
import type { AccessRegistration } from '../platform/access/index.ts';
import { CHAT_ACCESS_APP } from '../platform/chat/index.ts';

/** What access control knows from the start. The connectors stand on the Access screen in this order. */
export const ACCESS_REGISTRATION: AccessRegistration = {
  connectors: [
    APPLE_CALENDAR_CONNECTOR,
    APPLE_HEALTH_CONNECTOR,
    ...GOOGLE_CONNECTORS,
    SCRIPT_CONNECTOR,
    SCHEDULE_CONNECTOR,
    AI_CONNECTOR,
    PROFILE_CONNECTOR,
    DATABASE_CONNECTOR,
    FILES_CONNECTOR,
    BROWSER_CONNECTOR,
    ZIVRA_CONNECTOR,
    FILESYSTEM_CONNECTOR,
    CLOCK_CONNECTOR,
    WEB_CONNECTOR,
    CLIPBOARD_CONNECTOR,
    NOTIFICATIONS_CONNECTOR,
  ],
  apps: [CHAT_ACCESS_APP],
  connections: [
    PROFILE_CONNECTION,
    FILES_CONNECTION,
    BROWSER_CONNECTION,
    ZIVRA_CONNECTION,
    ...FILESYSTEM_CONNECTIONS,
    CLOCK_CONNECTION,
    WEB_CONNECTION,
    CLIPBOARD_CONNECTION,
    NOTIFICATIONS_CONNECTION,
  ],
};
