/*
 * Picks the one status line for a native source out of its pending, error, connected and
 * permission fields.
 */
import type { NativeSourceView } from '../../src/shared/platform-contracts/native-sources.ts';

const TO_CONNECT = 'Connect with system permission.';

const PERMISSION_TEXTS: Record<NativeSourceView['permission'], string> = {
  unavailable: 'Native access is unavailable on this device.',
  restricted: 'System policy restricts this source.',
  denied: 'Allow access in system settings, then connect.',
  'write-only': 'Read access needs full calendar permission.',
  'not-requested': TO_CONNECT,
  granted: TO_CONNECT,
};

export function nativeSourceStatus({ pending, error, connected, permission }: NativeSourceView): string {
  // The order decides: a pending request hides an earlier error, and an error hides the connected
  // state. Permission matters only when none of these applies.
  if (pending) return 'Waiting for system permission.';
  if (error) return error;
  return connected ? 'Connected on this device.' : PERMISSION_TEXTS[permission];
}
