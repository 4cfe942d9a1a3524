import Type from 'typebox';
import { closed, integer, oneOf, orNull, Slug, text } from '../../../../../shared/sdk/schemas.ts';
import { Count, Uuid } from '../protocol/fields.ts';

/** The bounds of what a phone asks for and gets. */
export const MOBILE_LIMITS = {
  /** The largest result or value of a stream, encoded. */
  wireBytes: 49_152,
  /** The arguments of one call from an app's view. */
  argsBytes: 16_384,
  /** Data of one chunk, before base64. */
  chunkBytes: 24_576,
  /** The largest result of an app's call, which then travels in chunks. */
  valueBytes: 8_388_608,
  /** Views that a phone has open at a time. */
  views: 4,
  /** Calls of a phone's views that run at a time. */
  pendingCalls: 8,
  /** Rows of a page. */
  pageItems: 50,
  callsPerMinute: 60,
  callBurst: 16,
  /** How long a large value waits to be read. */
  valueTtlMs: 30_000,
  valueBytesPerPhone: 16_777_216,
  valueBytesPerHost: 67_108_864,
} as const;

export const Empty = closed({});
export const AppId = Slug;
export const Id = text(1, 200);
export const Short = text(0, 200);
export const Label = text(1, 100);
export const Millis = Count;
export const Cursor = Type.String({ pattern: '^[A-Za-z0-9_-]{1,512}$' });
export const Limit = integer(1, MOBILE_LIMITS.pageItems);
export const Level = oneOf('off', 'ask', 'allow');
/** As the service that keeps the run names it. */
export const StateName = Type.String({ pattern: '^[a-z_]{1,32}$' });

/** Of bytes that are read piece by piece, until there is no next offset. */
export const Chunk = closed({
  bytes: text(0, (MOBILE_LIMITS.chunkBytes / 3) * 4, '^[A-Za-z0-9+/]*={0,2}$'),
  nextOffset: orNull(Count),
});

export const Conversation = closed({ conversationId: Uuid });
