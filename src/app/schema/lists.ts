import { COLLECTION_TABLES_SCHEMA, COLLECTIONS_SCHEMA } from '../../capabilities/database/schema.ts';
import { AGENT_SESSIONS_SCHEMA, APP_EXECUTION_SCHEMA } from '../../capabilities/harness/schema.ts';
import { PROFILE_SCHEMA } from '../../capabilities/profile/schema.ts';
import { WORKSPACE_SCHEMA } from '../../capabilities/workspace/schema.ts';
import { ACCESS_SCHEMA } from '../../platform/access/schema.ts';
import { APP_INSTALLATIONS_SCHEMA, APP_PACKAGES_SCHEMA } from '../../platform/app-host/schema.ts';
import { CHAT_FILE_REQUEST_SCHEMA, CHAT_FILE_TRANSFER_SCHEMA, CHAT_STORE_SCHEMA } from '../../platform/chat/schema.ts';
import { SETTINGS_SCHEMA } from '../../platform/db/schema.ts';
import { REMOTE_ACCESS_GRANTS_SCHEMA, REMOTE_ACCESS_SCHEMA } from '../../platform/ingress/remote/schema.ts';
import { INTERACTIONS_BASELINE_SCHEMA } from '../../platform/interactions/schema.ts';
import { SCHEDULES_SCHEMA } from '../../platform/scheduler/schema.ts';
import { SCRIPTS_SCHEMA } from '../../platform/scripts/schema.ts';
import { VFS_SCHEMA } from '../../platform/vfs/schema.ts';

// Each list runs in order on every open of its file, before the migrations. So a new table needs only its text here;
// a new column of an existing table needs a migration, and no text may depend on a column that a migration adds.

export const ZIVRA_SCHEMA: readonly string[] = [
  SETTINGS_SCHEMA,
  PROFILE_SCHEMA,
  WORKSPACE_SCHEMA,
  REMOTE_ACCESS_SCHEMA,
  REMOTE_ACCESS_GRANTS_SCHEMA,
  ACCESS_SCHEMA,
];

export const CHAT_SCHEMA: readonly string[] = [
  AGENT_SESSIONS_SCHEMA,
  APP_EXECUTION_SCHEMA,
  INTERACTIONS_BASELINE_SCHEMA,
  SCRIPTS_SCHEMA,
  CHAT_STORE_SCHEMA,
  CHAT_FILE_TRANSFER_SCHEMA,
  CHAT_FILE_REQUEST_SCHEMA,
];

export const APPS_SCHEMA: readonly string[] = [
  COLLECTIONS_SCHEMA,
  APP_PACKAGES_SCHEMA,
  APP_INSTALLATIONS_SCHEMA,
  COLLECTION_TABLES_SCHEMA,
  SCHEDULES_SCHEMA,
  VFS_SCHEMA,
];
