import { createRequire } from 'node:module';
import type { NativePermission, NativeSource } from '../../../platform/native-sources/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';

const VERSION = 2;
const MAX_REQUEST_BYTES = 8_192;
const MAX_REPLY_BYTES = 1024 * 1024;
const ACTION = 'apple-calendar.read';
const REFUSALS = ['denied', 'not_found', 'invalid_args'] as const;

/** The calendar part of the program's own library for macOS. */
export interface AppleCalendarBridge {
  version: number;
  calendarStatus(): NativePermission;
  requestCalendarAccess(): Promise<unknown>;
  /** Takes and yields JSON texts. */
  readCalendar(request: string): { id: unknown; completion: Promise<string> };
  cancelCalendarRead(id: unknown): void;
}

/** None on any other system. `library` is the one place that the macOS library is ever loaded from. */
export function appleNativeSource(platform: NodeJS.Platform, library: string): NativeSource | null {
  return platform === 'darwin' ? calendarSource(loadBridge(library)) : null;
}

/** Without a library the source can be seen, but never connected. */
export function calendarSource(bridge: AppleCalendarBridge | null): NativeSource {
  const operation = (name: string) => ({
    action: ACTION,
    run: (input: Record<string, unknown>, signal: AbortSignal) => readAppleCalendar(bridge, name, input, signal),
  });
  return {
    id: 'apple-calendar',
    name: 'Apple Calendar',
    connectorId: 'apple-calendar',
    status: () => bridge?.calendarStatus() ?? 'unavailable',
    request: async () => bridge?.requestCalendarAccess(),
    operations: { calendars: operation('calendars'), events: operation('events') },
  };
}

function loadBridge(library: string): AppleCalendarBridge | null {
  try {
    return usableBridge(createRequire(import.meta.url)(library));
  } catch {
    return null; // the source shows that it is unavailable
  }
}

/** Null for a library of another version. */
export function usableBridge(library: unknown): AppleCalendarBridge | null {
  if (typeof library !== 'object' || library === null) return null;
  const bridge = library as AppleCalendarBridge;
  const operations = [
    bridge.calendarStatus,
    bridge.requestCalendarAccess,
    bridge.readCalendar,
    bridge.cancelCalendarRead,
  ];
  return bridge.version === VERSION && operations.every((it) => typeof it === 'function') ? bridge : null;
}

export async function readAppleCalendar(
  bridge: AppleCalendarBridge | null,
  operation: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<unknown> {
  if (!bridge || signal.aborted) throw new EntryError('unavailable');
  const request = JSON.stringify({ ...input, operation });
  if (Buffer.byteLength(request) > MAX_REQUEST_BYTES) throw new EntryError('invalid_args');
  const { id, completion } = bridge.readCalendar(request);
  const cancel = () => {
    try {
      bridge.cancelCalendarRead(id);
    } catch {
      // The read ends by itself.
    }
  };
  signal.addEventListener('abort', cancel);
  try {
    const reply: unknown = await completion;
    if (signal.aborted || typeof reply !== 'string' || Buffer.byteLength(reply) > MAX_REPLY_BYTES) {
      throw new EntryError('unavailable');
    }
    return resultOf(JSON.parse(reply));
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}

function resultOf(reply: unknown): unknown {
  if (typeof reply !== 'object' || reply === null || !('error' in reply)) return reply;
  throw new EntryError(REFUSALS.find((code) => code === reply.error) ?? 'unavailable');
}
