import { EntryError } from '../../registry/index.ts';

/** An app's session cannot go on, since its first run ended before an agent was bound to it. */
export class NoRuntimeError extends EntryError {
  constructor() {
    super('unavailable', 'This session has no retained runtime.');
  }
}
