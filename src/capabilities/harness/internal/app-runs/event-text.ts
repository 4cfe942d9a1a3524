import type { RunEventEnvelope } from '../agent-runs/run-events.ts';

/** The whole visible text so far of the assistant message that the event belongs to, if it belongs to one. */
export function eventText({ event }: RunEventEnvelope): string | undefined {
  if (!('message' in event) || event.message.role !== 'assistant') return undefined;
  return event.message.content.map((part) => (part.type === 'text' ? part.text : '')).join('');
}
