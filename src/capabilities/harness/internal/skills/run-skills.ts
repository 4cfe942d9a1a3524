/*
 * Joins the skills an app brings with those the user keeps as files, redacts both and writes them
 * into the system prompt. The source is asked for its skills once, while access is asked again
 * whenever the prompt function is called. For that reason the two groups stay apart until the end.
 */
import type { ContentRedactor } from '../privacy/content-redactor.ts';
import { loadToolkit, type PromptTemplate, type Skill, type ToolkitContext } from '../toolkit/toolkit.ts';
import type { WorkloadProfile } from '../workload-profile.ts';

/** Skills that the user keeps as files, for the apps that may read them. */
export interface SkillSource {
  /**
   * Synchronous because the prompt function calls it and cannot wait.
   */
  available(appId: string): boolean;
  load(appId: string, context: ToolkitContext): Promise<Skill[]>;
}

interface SkillResources {
  resources: { skills: Skill[]; promptTemplates: PromptTemplate[] };
  systemPrompt: string | (() => string);
}

export async function skillResources(
  profile: WorkloadProfile,
  source: SkillSource | undefined,
  redactor: ContentRedactor,
  context: ToolkitContext,
): Promise<SkillResources> {
  const { appId, activeToolNames, resources = {} } = profile;
  const isAvailable = () => source?.available(appId) === true;
  const own = [...(resources.skills ?? [])];
  // A skill is a file the model must open, so without fs_read the source is not even loaded.
  const found = source && activeToolNames.includes('fs_read') && isAvailable() ? await source.load(appId, context) : [];
  const names = new Set(own.map(({ name }) => name));
  // Names are compared before redaction, and the app's own wins: own cook with found cook and draw
  // gives cook and draw.
  const [fixed, discovered] = await redactor.value([own, found.filter(({ name }) => !names.has(name))] as const);
  const skills = [...fixed, ...discovered];
  return {
    resources: { skills, promptTemplates: [...(resources.promptTemplates ?? [])] },
    systemPrompt: skills.length === 0 ? profile.systemPrompt : await promptWithSkills(),
  };

  /** The user may take the files away from the app in the middle of a run. */
  async function promptWithSkills(): Promise<() => string> {
    const { formatSkillsForSystemPrompt } = await loadToolkit();
    return () => {
      const section = formatSkillsForSystemPrompt(isAvailable() ? skills : fixed);
      // Drops an empty part, so no stray blank lines surround the other.
      return [profile.systemPrompt, section].filter(Boolean).join('\n\n');
    };
  }
}
