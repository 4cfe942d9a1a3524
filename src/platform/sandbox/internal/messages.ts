import Type, { type Static } from 'typebox';
import type { ResultEnvelope, StreamEvent } from '../../../shared/bridge/messages.ts';
import { hasFewValues } from '../../../shared/few-values.ts';
import { matchesSchema, type ScalarRecord, scriptProgressSchema } from '../../../shared/sdk/index.ts';
import { closed, IdText, integer, JsonObject, oneOf, shortText } from '../../../shared/sdk/schemas.ts';

/** On this channel a sandbox gets its port, with a `Handover`. */
export const PORT_CHANNEL = 'zivra:sandbox:port';

export interface Handover {
  binding: string;
  initialization: {
    kind: 'view' | 'script';
    /** The path of the first module. */
    entry: string;
    input?: ScalarRecord | undefined;
    runId?: string | undefined;
  };
}

const MAX_MESSAGE_BYTES = 1024 * 1024;
/** Main would be held up by reading more. */
const MAX_MESSAGE_VALUES = 20_000;

const Id = shortText(1, 64);
const binding = { binding: Id };
const request = { id: Id, bridge: oneOf('cap', 'platform'), name: IdText, args: JsonObject };

/** What a sandbox says to main, each message as a JSON text. */
export const messageSchema = Type.Union([
  closed({ ...binding, kind: Type.Literal('call'), ...request }),
  closed({ ...binding, kind: Type.Literal('watch'), ...request, watchId: Id }),
  closed({ ...binding, kind: Type.Literal('unwatch'), watchId: Id }),
  closed({ ...binding, kind: Type.Literal('ack'), watchId: Id, sequence: integer(1), generation: integer(0) }),
  closed({ ...binding, kind: Type.Literal('ready') }),
  closed({ ...binding, kind: Type.Literal('failed'), reason: Type.Optional(shortText(0, 300)) }),
  closed({ ...binding, kind: Type.Literal('finish'), result: Type.Unknown() }),
  closed({ ...binding, kind: Type.Literal('progress'), progress: scriptProgressSchema }),
]);
export type GuestMessage = Static<typeof messageSchema>;
export type GuestRequest = Extract<GuestMessage, { kind: 'call' | 'watch' }>;

/** What main says to a sandbox, beside the binding. */
export type HostMessage = { id: string; reply: ResultEnvelope } | { event: StreamEvent } | { abort: true };

/** Null for what no sandbox with our bridge script says. */
export function readMessage(text: unknown, binding: string): GuestMessage | null {
  if (typeof text !== 'string' || Buffer.byteLength(text) > MAX_MESSAGE_BYTES) return null;
  if (!hasFewValues(text, MAX_MESSAGE_VALUES)) return null;
  let message: unknown;
  try {
    message = JSON.parse(text);
  } catch {
    return null;
  }
  return matchesSchema(messageSchema, message) && message.binding === binding ? message : null;
}
