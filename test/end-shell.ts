import type { Shell } from '../src/shell/types.ts';

/** Ends what the program's own end would, but not the process: the runner has yet to read the results of its tests. */
export async function endShell({ app }: Shell): Promise<void> {
  const { exit } = process;
  const { promise: ended, resolve } = Promise.withResolvers<void>();
  process.exit = resolve as typeof exit;
  app.exit(0);
  await ended;
  process.exit = exit;
}
