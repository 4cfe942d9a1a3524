import { setTimeout } from 'node:timers/promises';
import { restoreHidden } from '../../capabilities/forms/index.ts';
import {
  install,
  loadToolkit,
  loadWorkloadImageKey,
  type ModelSource,
  renewAnswers,
  VfsSkillSource,
} from '../../capabilities/harness/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { callPhrase } from '../../platform/chat/index.ts';
import { InteractionService } from '../../platform/interactions/index.ts';
import { setCrashRedactor } from '../../platform/logging/index.ts';
import type { VirtualFileSystem } from '../../platform/vfs/index.ts';
import type { Late } from '../../shared/late.ts';
import type { AppRuns } from '../chat-tools/shell-read-slot.ts';
import { profileRecord } from '../personal/profile-record.ts';
import type { Program } from '../start/program.ts';

/** By then the window shows its page, and few users have written their first message. */
const PREPARE_AFTER_MS = 2_000;

export interface HarnessDeps {
  access: AccessService;
  models: { access: ModelSource };
  /** Of the values in the user's profile. */
  redactor: { redact(text: string): string; restore(text: string): string };
  disk: Late<VirtualFileSystem>;
  runs: AppRuns;
}

/** Installs what runs agents, and what asks the user for them. No model sees a value of the profile or a private answer. */
export async function installHarness(
  { shell, composition, databases, resolveDbKeyHex }: Program,
  { access, models, redactor, disk, runs }: HarnessDeps,
) {
  const interactions = new InteractionService(databases.chat, {
    key: loadWorkloadImageKey(databases.chat),
    redact: (text) => redactor.redact(text),
    phrase: callPhrase,
    live: (appId, runId, kind) => runs[kind].current?.live(appId, runId) ?? false,
  });
  shell.power.on('resume', () => {
    interactions.expire();
    renewAnswers();
  });
  const redact = (text: string) => interactions.redact(redactor.redact(text));
  const restore = (text: string) =>
    restoreHidden(redactor.restore(interactions.restore(text)), () => profileRecord(databases.zivra));
  setCrashRedactor(redact);
  const testMode = composition.appTesting() && (await import('../test-mode/index.ts'));
  const harness = await composition.install(
    'harness',
    (ctx) =>
      install(ctx, {
        resolveDbKeyHex,
        models: testMode ? testMode.createOfflineModelSource(models.access) : models.access,
        redactor: { redact, restore },
        profiles: [],
        access,
        skills: new VfsSkillSource(access, disk),
      }),
    {
      // A failure is left to the first run, which meets it too and says so.
      start: () =>
        void setTimeout(PREPARE_AFTER_MS, null, { ref: false })
          .then(loadToolkit)
          .catch(() => {}),
      close: (installed) => installed.close(),
    },
  );
  return { harness, interactions };
}
