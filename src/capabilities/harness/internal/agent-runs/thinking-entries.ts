/*
 * Builds the two registry entries that read and change the thinking levels, both answering with a
 * snapshot computed anew from the listed profiles and the stored choices, so a change already
 * shows in its own reply.
 */
import { type Entry, EntryError, entryFactory } from '../../../../platform/registry/index.ts';
import { isThinkingLevel } from '../../../../shared/models/thinking-levels.ts';
import { type ThinkingSnapshot, thinkingContracts } from '../../../../shared/platform-contracts/harness.ts';
import type { WorkloadProfileRegistry } from '../workload-profile.ts';
import type { SqliteWorkloadThinkingPreferenceRepo } from './thinking-preferences.ts';

const entry = entryFactory(thinkingContracts, { owner: 'harness' });

/** How much each agent thinks, for the settings. */
export function thinkingEntries(
  profiles: WorkloadProfileRegistry,
  preferences: SqliteWorkloadThinkingPreferenceRepo,
): Entry[] {
  // A stored choice wins over the profile's own level, and 'off' applies when there is neither.
  // The name is the id without the app id and one separator: 'notes:main' of 'notes' gives 'main'.
  const snapshot = (): ThinkingSnapshot => ({
    enabled: true,
    piVersion: '0.86.1', // fixed, whichever version is installed
    profiles: profiles.list().map(({ id, appId, thinkingLevel, piiPolicy }) => ({
      id,
      appId,
      name: id.slice(appId.length + 1),
      selectedThinkingLevel: preferences.get(id) ?? thinkingLevel ?? 'off',
      piiPolicy,
    })),
  });
  return [
    entry('harness.thinking', { read: snapshot }),
    entry('harness.setThinking', {
      run({ profileId, level }) {
        if (!isThinkingLevel(level)) throw new EntryError('invalid_args', `Unknown thinking level '${level}'`);
        // A level is stored only under the id of a profile that is listed at that moment.
        if (!profiles.list().some(({ id }) => id === profileId)) {
          throw new EntryError('invalid_args', `Unknown workload profile '${profileId}'`);
        }
        preferences.set(profileId, level);
        return snapshot();
      },
    }),
  ];
}
