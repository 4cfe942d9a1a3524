import { StartError } from '../../shared/start-error.ts';
import type { Shell } from '../../shell/types.ts';

/** Tells the user why the program does not start, waits until that is read, and ends it with a code that says so. */
export async function endFailedStart({ app, boxes }: Pick<Shell, 'app' | 'boxes'>, error: unknown): Promise<void> {
  const text =
    error instanceof StartError ? error.message : 'A required service could not start. Restart Zivra and try again.';
  await boxes.error('Zivra could not start', text);
  app.exit(1);
}
