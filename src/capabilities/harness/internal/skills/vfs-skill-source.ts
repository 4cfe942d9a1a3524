import type { AccessService } from '../../../../platform/access/index.ts';
import type { VirtualFileSystem } from '../../../../platform/vfs/index.ts';
import { loadToolkit, type Skill, type ToolkitContext } from '../toolkit/toolkit.ts';
import type { SkillSource } from './run-skills.ts';
import { SKILLS_MOUNT, SkillNamespace } from './skill-namespace.ts';

const SKILLS_CONNECTION = 'fs:mount:skills';
const MAX_SKILLS = 64;

/** The skills that lie on the virtual disk, for the apps that may read them without asking. */
export class VfsSkillSource implements SkillSource {
  readonly #access: Pick<AccessService, 'check'>;
  #fs: VirtualFileSystem | undefined;

  constructor(access: Pick<AccessService, 'check'>) {
    this.#access = access;
  }

  /** The harness is installed before the disk, so the disk comes later. */
  bind(fs: VirtualFileSystem): void {
    this.#fs = fs;
  }

  available(appId: string): boolean {
    return this.#fs !== undefined && this.#access.check(appId, SKILLS_CONNECTION, 'fs.read') === 'allow';
  }

  async load(appId: string, context: ToolkitContext): Promise<Skill[]> {
    const fs = this.#fs;
    if (!fs || !this.available(appId)) return [];
    const toolkit = await loadToolkit();
    const namespace = new SkillNamespace({ fs, toolkit, isAvailable: () => this.available(appId) });
    const { skills, diagnostics } = await toolkit.loadSkills(namespace, SKILLS_MOUNT, context);
    if (!this.available(appId) || context.abortSignal?.aborted) return [];

    const faulty = new Set(diagnostics.map(({ path }) => path));
    const byName = new Map<string, Skill>();
    for (const skill of skills) {
      if (byName.size === MAX_SKILLS) break;
      if (!faulty.has(skill.filePath) && !byName.has(skill.name)) byName.set(skill.name, skill);
    }
    return [...byName.values()];
  }
}
