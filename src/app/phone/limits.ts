import { MOBILE_LIMITS } from '../../platform/ingress/remote/index.ts';

const SMALL_BYTES = 1_024;

/** A handler may answer with as much as a message holds, unless it says less. */
export function calls(maxPerMinute: number, maxMessageBytes: number = MOBILE_LIMITS.wireBytes) {
  return { limits: { maxPerMinute, maxMessageBytes } };
}

export function shortCalls(maxPerMinute: number) {
  return calls(maxPerMinute, SMALL_BYTES);
}

export function streams(maxPerMinute: number, maxEventsPerSecond: number, maxMessageBytes?: number) {
  return { limits: { ...calls(maxPerMinute, maxMessageBytes).limits, maxEventsPerSecond } };
}
