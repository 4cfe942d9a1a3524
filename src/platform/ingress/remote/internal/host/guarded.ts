/**
 * Runs a step whose failure must not leave a pairing half done. Only the kind of its error is logged: the text could
 * hold what was stored or sent.
 */
export function guarded(step: () => void, warn: (text: string) => void): void {
  try {
    step();
  } catch (error) {
    warnOfStep(error, warn);
  }
}

export function warnOfStep(error: unknown, warn: (text: string) => void): void {
  const kind = error instanceof Error ? error.constructor.name : typeof error;
  warn(`remote access pairing step failed: ${kind}`);
}
