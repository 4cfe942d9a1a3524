/**
 * Tells the stages of an update apart by `state`, each with just the data that belongs to it.
 */
export type UpdateStatus =
  | { state: 'idle' | 'checking' | 'not-available' }
  | { state: 'disabled'; reason: string }
  | { state: 'available' | 'downloaded'; version: string }
  | { state: 'downloading'; percent: number }
  | { state: 'error'; message: string };
