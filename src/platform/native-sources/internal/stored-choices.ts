import { randomUUID } from 'node:crypto';
import type { ScopedSettings } from '../../db/index.ts';

const DEVICE_ID = 'native-sources.deviceId';
const ENABLED = 'native-sources.enabled';

export const MAX_SOURCES = 32;
export const SOURCE_ID = /^[a-z][a-z0-9-]{0,63}$/;
const UUID_4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

/** Made at the first start; the resources of this computer are named by it from then on. */
export function readDeviceId(settings: ScopedSettings): string {
  const stored = settings.get(DEVICE_ID);
  if (stored !== null) {
    if (!UUID_4.test(stored)) throw new Error('Invalid native device identity');
    return stored;
  }
  const id = randomUUID();
  settings.set(DEVICE_ID, id);
  return id;
}

/** The sources that the user has connected, also those that are not there today. */
export function readEnabled(settings: ScopedSettings): Set<string> {
  const stored = settings.get(ENABLED);
  if (stored === null) return new Set();
  const ids: unknown = JSON.parse(stored);
  const isSound =
    Array.isArray(ids) &&
    ids.length <= MAX_SOURCES &&
    ids.every((id) => typeof id === 'string' && SOURCE_ID.test(id)) &&
    new Set(ids).size === ids.length;
  if (!isSound) throw new Error('Invalid native source state');
  return new Set(ids);
}

export function storeEnabled(settings: ScopedSettings, ids: Set<string>): void {
  settings.set(ENABLED, JSON.stringify([...ids].sort()));
}
