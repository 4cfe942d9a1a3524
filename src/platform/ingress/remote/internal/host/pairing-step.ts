import { errorKind } from '../../../../../shared/error-message.ts';

/** Runs a step whose failure must not leave a pairing half done. */
export function runStep(step: () => void, warn: (text: string) => void): void {
  try {
    step();
  } catch (error) {
    warnOfStep(error, warn);
  }
}

export function warnOfStep(error: unknown, warn: (text: string) => void): void {
  warn(`remote access pairing step failed: ${errorKind(error)}`);
}
