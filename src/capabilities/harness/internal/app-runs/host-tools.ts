import { EntryError } from '../../../../platform/registry/index.ts';
import type { ModelTool } from '../../../../platform/tool-base/index.ts';
import { isThinkingLevel } from '../../../../shared/models/thinking-levels.ts';
import type { AppDefinition } from '../../../../shared/sdk/index.ts';
import { redactedPrompt } from '../privacy/redacted-prompt.ts';
import { type AppProfile, defineWorkloadProfile, type WorkloadProfile } from '../workload-profile.ts';

/** A tool that the profiles of apps select by name. */
export interface HostTool {
  /** The only app that may select it. */
  appId?: string;
  /** What an app must declare to select it. */
  actions: readonly string[];
  tool: ModelTool;
}

export type HostTools = ReadonlyMap<string, HostTool>;

export function checkHostTools(definition: Pick<AppDefinition, 'id' | 'actions' | 'profiles'>, tools: HostTools): void {
  const maySelect = (name: string) => {
    const tool = tools.get(name);
    return (
      tool !== undefined &&
      (tool.appId === undefined || tool.appId === definition.id) &&
      tool.actions.every((action) => definition.actions.includes(action))
    );
  };
  if (!definition.profiles.every((profile) => profile.tools.every(maySelect))) {
    throw new EntryError('invalid_args', 'Unknown tool or undeclared tool action.');
  }
}

/** How much a run thinks is the host's choice, never the app's. */
export function withThinking(
  profile: AppProfile | undefined,
  level: string | undefined,
  isAppCaller: boolean,
): AppProfile | undefined {
  if (level === undefined) return profile;
  if (isAppCaller) throw new EntryError('unauthorized');
  if (!isThinkingLevel(level)) throw new EntryError('invalid_args', 'Choose a valid effort level.');
  return profile && { ...profile, thinkingLevel: level };
}

/** A session keeps the profile with which it began, unless it is to follow the app's current one. */
export function runProfile(
  definition: Pick<AppDefinition, 'profiles'>,
  name: string | undefined,
  session: { profile: string; profile_snapshot: string } | undefined,
  refresh: boolean,
): AppProfile | undefined {
  if (session && !refresh) return JSON.parse(session.profile_snapshot);
  const wanted = session ? session.profile : name;
  return definition.profiles.find((profile) => profile.name === wanted);
}

/** For a profile that has passed `checkHostTools`. */
export function workloadProfile(
  appId: string,
  profile: AppProfile,
  tools: HostTools,
  redact: (text: string) => string,
  isSequential: boolean,
): WorkloadProfile {
  return defineWorkloadProfile({
    id: `${appId}:${profile.name}`,
    appId,
    systemPrompt: redactedPrompt(profile.instructions, profile.tools, redact),
    tools: profile.tools.map((name) => tools.get(name)!.tool),
    activeToolNames: profile.tools,
    piiPolicy: 'redact',
    thinkingLevel: profile.thinkingLevel,
    ...(isSequential && { toolExecution: 'sequential' }),
  });
}
