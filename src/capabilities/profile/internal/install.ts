import type { ModuleContext } from '../../../platform/context/index.ts';
import type { Connection } from '../../../platform/db/index.ts';
import type { Logger } from '../../../platform/logging/index.ts';
import { type Entry, type EntryCaller, entryFactory } from '../../../platform/registry/index.ts';
import { profileContracts } from '../../../shared/sdk/index.ts';
import { PROFILE_CONNECTION } from '../connector.ts';
import { PiiService } from './pii-service.ts';
import { ensureProfileExists, getProfile, getProfileVersion, updateProfile } from './profile-repo.ts';
import { resetProfileTestData } from './testing/reset-profile-test-data.ts';

export function install(ctx: ModuleContext) {
  const getDb = () => ctx.db.zivra.get();
  ctx.entries.cap.register(profileEntries(getDb, ctx.log));
  if (ctx.testMode) {
    ctx.testMode.onReset(() => resetProfileTestData(getDb()));
    // A demo has a profile to show at once; a test starts with what its folder holds.
    if (process.env.ZIVRA_DEMO === '1' && !getProfileVersion(getDb())) resetProfileTestData(getDb());
  }
  return { createRedactor: () => new PiiService(getDb()) };
}

/** What is saved comes back with the rest of the profile. */
const SAVING = { action: 'profile.save', also: ['profile.read'] };

const entry = entryFactory(profileContracts, { owner: 'profile', sandbox: ['app-view', 'app-script'] });

function profileEntries(getDb: () => Connection, log: Logger): Entry[] {
  return [
    entry('profile.get', { access: { action: 'profile.read' }, read: () => ({ profile: getProfile(getDb()) }) }),
    entry('profile.ensure', { access: SAVING, run: () => ensureProfileExists(getDb()) }),
    entry('profile.update', {
      access: SAVING,
      run(edit, caller) {
        const saved = updateProfile(getDb(), { ...edit, isFromModel: isAgent(caller) }, new Date());
        log.info(`profile updated (fields=${edit.profile.fields.length})`);
        return saved;
      },
    }),
  ];
}

/** An agent calls as the user interface on behalf of its app; the interface itself saves as the profile's own app. */
function isAgent(caller: EntryCaller): boolean {
  return caller.kind === 'ui' && caller.appId !== PROFILE_CONNECTION.owner;
}
