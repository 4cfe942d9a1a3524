import {
  type AcquiredRun,
  CapabilityHarnessTool,
  type RunPrivacy,
  type ToolContext,
} from '../../../../platform/tool-base/index.ts';
import type { LendFile } from './file-match.ts';
import type { FillRun } from './fill-run.ts';

/** The base of the tools that work on the page of a fill run. */
export abstract class ZivraHarnessTool<Params = unknown> extends CapabilityHarnessTool<FillRun, Params> {
  /**
   * Turns the context of a tool call into the run that the tool works on, and fails without a fill
   * run or its privacy.
   */
  acquire({ fill, fillPrivacy, lendFile }: ToolContext): AcquiredRun<FillRun> {
    if (!fill || !fillPrivacy) throw new Error('This workload run has no fill context');
    const run = fill as FillRun;
    // A pinned view brings its own privacy, so the two are taken together.
    const { fill: view, privacy } = run.pin?.() ?? { fill: run, privacy: fillPrivacy as RunPrivacy };
    // Spread into a new object, so that this call's `lendFile` replaces the view's, even when
    // undefined, without changing it.
    return { run: { ...view, lendFile: lendFile as LendFile | undefined }, privacy, signal: run.signal };
  }
}
