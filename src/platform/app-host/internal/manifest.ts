/*
 * Turns the bytes of a manifest into an object with a text id, or refuses them with invalid_args.
 */
import { isPlainObject } from '../../../shared/plain-object.ts';
import { EntryError } from '../../registry/index.ts';

/** The file at the root of an app's source that holds its definition. */
export const MANIFEST = 'manifest.json';
export const MAX_MANIFEST_BYTES = 262_144;

export function parseManifest(body: Uint8Array): { id: string } {
  const manifest = parsed(body);
  // The id alone is checked here; PackageSnapshot later validates the whole definition.
  if (!isPlainObject(manifest) || typeof manifest.id !== 'string') {
    throw new EntryError('invalid_args', 'Invalid app manifest.');
  }
  return manifest as { id: string };
}

function parsed(body: Uint8Array): unknown {
  try {
    // Without fatal, malformed bytes would become replacement characters and pass.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body));
  } catch {
    throw new EntryError('invalid_args', 'App manifest must be valid UTF-8 JSON.');
  }
}
