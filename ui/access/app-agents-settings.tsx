/*
 * Lists the agents of one app and lets the user set the reasoning effort each one starts with. The
 * hook at the end loads the profiles of all apps once per mount, and the component picks those of
 * its own app. A change goes from the row to `save`, and the profiles in the platform's answer
 * become the new state, so a control moves only once the platform has accepted the level.
 */
import { useEffect, useId, useState } from 'react';
import { errorMessage } from '../../src/shared/error-message.ts';
import { THINKING_LEVEL_LABELS, THINKING_LEVELS, type ThinkingLevel } from '../../src/shared/models/thinking-levels.ts';
import type { ThinkingSnapshot } from '../../src/shared/platform-contracts/harness.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform } from '../bridge/calls.ts';
import { SegmentedControl } from '../kit/index.ts';
import { AccessErrorLine, AccessList, AccessRow } from './access-rows.tsx';
import { agentTitle } from './levels.ts';

type Profile = ThinkingSnapshot['profiles'][number];

const log = UiLogger('app-agents');

/**
 * A row looks its selected level up in this list. A level that is not in it gives undefined, and
 * the control gets no selected value.
 */
const EFFORTS = THINKING_LEVELS.map((value) => ({ value, label: THINKING_LEVEL_LABELS[value] }));

/** How much the agents of an app think. The chat chooses that for itself. */
export function AppAgentsSettings({ appId, appName }: { appId: string; appName: string }) {
  const { profiles, error, save } = useThinkingLevels();
  // Comes after the hook because React needs the same hooks on each render. The profiles are
  // therefore loaded for the chat too, though nothing is shown.
  if (appId === 'chat') return null;
  const own = profiles.filter((profile) => profile.appId === appId);
  // Holds during loading, after a failed load and for an app without agents. No heading appears
  // then, just the error if there is one.
  if (own.length === 0) return <AccessErrorLine text={error} />;
  return (
    <AccessList label="Agents" error={error}>
      {own.map((profile) => (
        <AgentRow key={profile.id} profile={profile} appName={appName} save={save} />
      ))}
    </AccessList>
  );
}

function AgentRow({
  profile: { id, name, selectedThinkingLevel },
  appName,
  save,
}: {
  profile: Profile;
  appName: string;
  save(profileId: string, level: ThinkingLevel): void;
}) {
  // Gives each row a group name of its own, so the controls of several agents on one page do not
  // share one.
  const groupName = useId();
  const title = agentTitle(name);
  return (
    <AccessRow title={title} line="Reasoning effort when this agent starts.">
      <SegmentedControl
        name={groupName}
        aria-label={`Thinking for ${title} in ${appName}`}
        value={EFFORTS.find(({ value }) => value === selectedThinkingLevel)?.value}
        options={EFFORTS}
        onChange={(level) => save(id, level)}
      />
    </AccessRow>
  );
}

function useThinkingLevels() {
  const [profiles, setProfiles] = useState<Profile[]>([]);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    // A failure is logged with its details, while the user gets a general text. The profiles stay
    // empty, so that text stands in place of the list.
    callPlatform('harness.thinking', {}).then(
      (answer) => setProfiles(answer.profiles),
      (failure) => {
        log.error('could not load the agent thinking levels:', errorMessage(failure));
        setError('Agent settings are temporarily unavailable.');
      },
    );
  }, []);

  // Catches its own failures, so the rows can call it without waiting for the promise.
  async function save(profileId: string, level: ThinkingLevel): Promise<void> {
    setError(null);
    try {
      // The answer replaces the whole list and not just the changed profile. After a failure the
      // old list stays, and the control goes on showing the previous level.
      setProfiles((await callPlatform('harness.setThinking', { profileId, level })).profiles);
    } catch (failure) {
      log.error(`could not save the thinking level (${profileId}):`, errorMessage(failure));
      setError('Could not save the thinking level.');
    }
  }
  return { profiles, error, save };
}
