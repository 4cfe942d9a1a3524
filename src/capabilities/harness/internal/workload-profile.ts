import type { ModelTool } from '../../../platform/tool-base/index.ts';
import type { AppDefinition } from '../../../shared/sdk/index.ts';
import type { PromptTemplate, Skill } from './toolkit/toolkit.ts';
import { copyTool } from './tools/copy-tool.ts';

export type AppProfile = AppDefinition['profiles'][number];
export type PiiPolicy = 'redact' | 'raw';

/** The fixed recipe of an agent run. */
export interface WorkloadProfile {
  /** `<app id>:<name>` */
  readonly id: string;
  readonly appId: string;
  readonly systemPrompt: string;
  readonly tools: readonly ModelTool[];
  /** The tools that the model may call. */
  readonly activeToolNames: readonly string[];
  /** Whether the model and the stored transcript see placeholders in place of the user's profile values. */
  readonly piiPolicy: PiiPolicy;
  readonly thinkingLevel?: AppProfile['thinkingLevel'];
  readonly toolExecution?: 'parallel' | 'sequential';
  readonly resources?: {
    readonly skills?: readonly Skill[];
    readonly promptTemplates?: readonly PromptTemplate[];
  };
}

/** Checks the profile and gives a frozen copy of it. */
export function defineWorkloadProfile(profile: WorkloadProfile): WorkloadProfile {
  const { id, tools, activeToolNames, resources } = profile;
  if (!id || id !== id.trim()) throw new Error('Workload profile id must be a non-empty trimmed string');
  const names = new Set(tools.map((tool) => tool.name));
  if (names.size < tools.length) throw new Error(`Workload profile '${id}' contains duplicate tool names`);
  const unknown = activeToolNames.find((name) => !names.has(name));
  if (unknown !== undefined) throw new Error(`Workload profile '${id}' activates unknown tool '${unknown}'`);
  return Object.freeze({
    ...profile,
    tools: Object.freeze(tools.map((tool) => Object.freeze(copyTool(tool)))),
    activeToolNames: Object.freeze([...activeToolNames]),
    ...(resources && {
      resources: Object.freeze({
        ...(resources.skills && { skills: Object.freeze([...resources.skills]) }),
        ...(resources.promptTemplates && { promptTemplates: Object.freeze([...resources.promptTemplates]) }),
      }),
    }),
  });
}

/** What every run keeps of its profile. */
export function profileSnapshot(profile: WorkloadProfile) {
  return {
    id: profile.id,
    systemPrompt: profile.systemPrompt,
    toolNames: profile.tools.map((tool) => tool.name),
    activeToolNames: [...profile.activeToolNames],
    skillNames: (profile.resources?.skills ?? []).map((skill) => skill.name),
    promptTemplateNames: (profile.resources?.promptTemplates ?? []).map((template) => template.name),
    toolExecution: profile.toolExecution ?? 'parallel',
    piiPolicy: profile.piiPolicy,
  };
}

/** The known profiles, for the settings. Runs receive their profile as a value. */
export class WorkloadProfileRegistry {
  readonly #profiles = new Map<string, WorkloadProfile>();

  register(profile: WorkloadProfile): void {
    const defined = defineWorkloadProfile(profile);
    if (this.#profiles.has(defined.id)) throw new Error(`Duplicate workload profile '${defined.id}'`);
    this.#profiles.set(defined.id, defined);
  }

  unregister(id: string): void {
    this.#profiles.delete(id);
  }

  list(): WorkloadProfile[] {
    return [...this.#profiles.values()];
  }
}
