/*
 * Finds the user's skills by running the toolkit's loader over the virtual disk and choosing among
 * its results. Access is checked before the walk, at its operations and once more after it, so a
 * withdrawal in between leaves the app with nothing. Nothing is cached: each load walks the disk
 * again.
 */
import type { AccessService } from '../../../../platform/access/index.ts';
import type { VirtualFileSystem } from '../../../../platform/vfs/index.ts';
import type { Late } from '../../../../shared/late.ts';
import { loadToolkit, type Skill, type ToolkitContext } from '../toolkit/toolkit.ts';
import type { SkillSource } from './run-skills.ts';
import { SKILLS_MOUNT, SkillNamespace } from './skill-namespace.ts';

const SKILLS_CONNECTION = 'fs:mount:skills';
const MAX_SKILLS = 64;

/** The skills that lie on the virtual disk, for the apps that may read them without asking. */
export class VfsSkillSource implements SkillSource {
  readonly #access: Pick<AccessService, 'check'>;
  /**
   * Read anew at every call, because the disk may come later than this object.
   */
  readonly #disk: Late<VirtualFileSystem>;

  constructor(access: Pick<AccessService, 'check'>, disk: Late<VirtualFileSystem>) {
    this.#access = access;
    this.#disk = disk;
  }

  available(appId: string): boolean {
    // The level ask counts as no, since a discovery has no moment to put the question.
    return this.#disk.current !== undefined && this.#access.check(appId, SKILLS_CONNECTION, 'fs.read') === 'allow';
  }

  async load(appId: string, context: ToolkitContext): Promise<Skill[]> {
    const fs = this.#disk.current;
    if (!fs || !this.available(appId)) return [];
    const toolkit = await loadToolkit();
    const namespace = new SkillNamespace({ fs, toolkit, isAvailable: () => this.available(appId) });
    const { skills, diagnostics } = await toolkit.loadSkills(namespace, SKILLS_MOUNT, context);
    // The namespace reports a withdrawal or a cancellation to the loader as error values, so the
    // list may be partial here; it is dropped whole.
    if (!this.available(appId) || context.abortSignal?.aborted) return [];

    const faulty = new Set(diagnostics.map(({ path }) => path));
    const byName = new Map<string, Skill>();
    for (const skill of skills) {
      if (byName.size === MAX_SKILLS) break;
      // The first skill of a name wins, in the loader's order. A faulty one takes neither a place
      // nor the name, so a later sound one can still have it.
      if (!faulty.has(skill.filePath) && !byName.has(skill.name)) byName.set(skill.name, skill);
    }
    return [...byName.values()];
  }
}
