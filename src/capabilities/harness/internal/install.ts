/*
 * Wires the session layer together once per process and returns the feature that the rest of the
 * program uses. Storage comes first, then privacy, scheduling and sessions, and finally the
 * feature with its profiles. Runs still marked as running are closed before the platform entries
 * are registered. The records, toolkit sessions, scheduler and profiles are single instances
 * shared between these parts, so building a second one for some part would split their state.
 */
import type { AccessService } from '../../../platform/access/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import { MaskedImagePolicy } from '../../../platform/tool-base/index.ts';
import { loadWorkloadImageKey } from '../workload-image-key.ts';
import { SqliteProductSessionRepo } from './agent-runs/product-sessions.ts';
import { RunScheduler } from './agent-runs/run-scheduler.ts';
import { SessionService } from './agent-runs/session-service.ts';
import { thinkingEntries } from './agent-runs/thinking-entries.ts';
import { SqliteWorkloadThinkingPreferenceRepo } from './agent-runs/thinking-preferences.ts';
import { type ModelSource, WorkloadSessionFeature } from './agent-runs/workload-session-feature.ts';
import { ProfilePiiContentRedactor } from './privacy/pii-content-redactor.ts';
import { PolicyTextPrivacy } from './privacy/policy-text-privacy.ts';
import type { SkillSource } from './skills/run-skills.ts';
import { PiSessionRuntimeFactory } from './toolkit/lane-runtime-factory.ts';
import { openPiChatDatabase, ZivraSqliteFactory } from './toolkit/toolkit-database.ts';
import { PiSqliteSessionStore } from './toolkit/toolkit-sessions.ts';
import { type WorkloadProfile, WorkloadProfileRegistry } from './workload-profile.ts';

export interface HarnessDeps {
  /** The key of the database files, for the agent toolkit's own connection. */
  resolveDbKeyHex(): string | null;
  models: ModelSource;
  /** Puts placeholders in the place of the user's data, and the data back in the place of placeholders. */
  redactor: { redact(text: string): string; restore(text: string): string };
  profiles: readonly WorkloadProfile[];
  access: AccessService;
  /**
   * May be absent, in which case the runtime factory receives undefined.
   */
  skills?: SkillSource;
}

/**
 * The limit belongs to the one scheduler built below, so it holds across the sessions of all apps
 * together, not for each app.
 */
const MAX_CONCURRENT_RUNS = 4;

/** Builds the session layer and ends the runs that the previous process left open. */
export function install(ctx: ModuleContext, deps: HarnessDeps): WorkloadSessionFeature {
  const { resolveDbKeyHex, models, redactor, access, skills } = deps;
  const chat = ctx.db.chat.get();
  const records = new SqliteProductSessionRepo(chat);
  // The toolkit opens its own connection to the same file as the chat records. It therefore needs
  // the key resolver, which is passed as a function for the opening to use.
  const toolkitSessions = new PiSqliteSessionStore({
    databasePath: chat.name,
    sqlite: new ZivraSqliteFactory((path, options) => openPiChatDatabase(path, options, resolveDbKeyHex)),
  });
  // One redactor serves both the runtimes and the privacy of stored text, so the two follow the
  // same rules. The image key is loaded through the chat database.
  const content = new ProfilePiiContentRedactor(redactor, new MaskedImagePolicy(loadWorkloadImageKey(chat)));
  const scheduler = new RunScheduler({ maxConcurrentRuns: MAX_CONCURRENT_RUNS });
  const sessions = new SessionService({
    sessions: records,
    scheduler,
    runtimes: new PiSessionRuntimeFactory({ sessions: toolkitSessions, access, redactor: content, skills }),
    privacy: new PolicyTextPrivacy(content),
  });
  const profiles = new WorkloadProfileRegistry();
  // Thinking preferences live in the other database, not beside the chats.
  const thinking = new SqliteWorkloadThinkingPreferenceRepo(ctx.db.zivra.get());
  const feature = new WorkloadSessionFeature({
    sessions,
    records,
    toolkitSessions,
    scheduler,
    profiles,
    thinking,
    models,
    access,
  });
  // Goes through the feature, though the registry is at hand, and must precede the entries that
  // read the registry.
  feature.registerProfiles(deps.profiles);

  // Done before the feature is returned and the entries exist, while no caller could have started
  // a run through them. Later, a live run could be taken for one left over from the last process.
  const interrupted = sessions.markRunningInterrupted();
  if (interrupted > 0) ctx.log.warn(`agent runs interrupted by the end of the last process: ${interrupted}`);
  ctx.entries.platform.register(thinkingEntries(profiles, thinking)); // last, so a failed install leaves nothing there
  ctx.log.info('workload sessions enabled');
  return feature;
}
