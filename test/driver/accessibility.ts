import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import type { DrivenPage } from './page.ts';

const AXE = createRequire(import.meta.url).resolve('axe-core/axe.min.js');

/** What an accessibility checker finds wrong in the page as it stands, a line for each element; none when all is well. */
export async function accessibilityProblems(page: DrivenPage): Promise<string[]> {
  if (!(await page.evaluate('"axe" in globalThis'))) await page.evaluate(`${readFileSync(AXE, 'utf8')};0`);
  return page.evaluate(`(async () => {
    const isPassing = (animation) => animation.effect.getComputedTiming().endTime !== Infinity;
    await Promise.allSettled(document.getAnimations().filter(isPassing).map(({ finished }) => finished));
    const { violations } = await axe.run({ resultTypes: ['violations'] });
    return violations.flatMap(({ id, nodes }) =>
      nodes.map(({ target, failureSummary }) => [id, target.join(' '), failureSummary.replace(/\\s+/g, ' ')].join(' | ')));
  })()`);
}
