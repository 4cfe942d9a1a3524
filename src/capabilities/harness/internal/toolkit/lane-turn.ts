import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { EndState } from '../run-state.ts';
import type { PiHarnessSessionRuntime } from './lane-runtime.ts';
import type { LaneOutcome, ToolkitEntry, ToolkitMessage } from './toolkit.ts';

const log = createLogger('agent-sessions');

export function stateFor(status: LaneOutcome['status']): EndState {
  switch (status) {
    case 'completed':
      return 'completed';
    case 'aborted':
      return 'cancelled';
    case 'suspended':
      return 'interrupted';
    default:
      return 'failed';
  }
}

type MessageEntry = Extract<ToolkitEntry, { type: 'message' }>;
type Reader = Pick<PiHarnessSessionRuntime, 'findEntries'>;

/** The text of the newest assistant message of a settled operation, not yet redacted. Empty when it has none. */
export async function replyText(runtime: Reader, outcome: LaneOutcome): Promise<string> {
  for (const { message } of await messagesOf(runtime, outcome))
    if (message.role === 'assistant') return textOf(message);
  return '';
}

/** Whether the answer is whole, and only what came after it has failed: the summary of a long history. */
export async function hasAnswered(runtime: Reader, outcome: LaneOutcome): Promise<boolean> {
  const messages = await messagesOf(runtime, outcome);
  return messages.length > 0 && isFinished(messages);
}

/** Of a settled operation. The newest come first. */
async function messagesOf(runtime: Reader, outcome: LaneOutcome): Promise<MessageEntry[]> {
  if (outcome.status === 'suspended' || outcome.tipId === null) return [];
  const { operationId, tipId, fromTipId } = outcome;
  try {
    const entries = await runtime.findEntries({
      start: tipId,
      type: 'message',
      ...(fromTipId !== null && { stopAtId: fromTipId }),
    });
    return entries.filter((it): it is MessageEntry => it.type === 'message' && it.id !== fromTipId);
  } catch (error) {
    log.error(`the reply of operation '${operationId}' could not be read:`, errorMessage(error));
    return [];
  }
}

/** Whether the model has answered all that was asked. The newest entries come first. */
export function isFinished([newest]: readonly ToolkitEntry[]): boolean {
  if (newest?.type !== 'message') return true;
  const { message } = newest;
  return message.role === 'assistant' && !['aborted', 'error', 'toolUse'].includes(message.stopReason);
}

/** What there is of an answer that broke off. The newest entries come first, and attempts to ask again may have no text. */
export function cutOffText(newest: readonly ToolkitEntry[]): string {
  for (const entry of newest) {
    if (entry.type !== 'message' || entry.message.role !== 'assistant') return '';
    if (entry.message.stopReason !== 'aborted' && entry.message.stopReason !== 'error') return '';
    const text = textOf(entry.message);
    if (text) return text;
  }
  return '';
}

function textOf(message: Extract<ToolkitMessage, { role: 'assistant' }>): string {
  return message.content
    .flatMap((part) => (part.type === 'text' ? [part.text] : []))
    .join('')
    .trim();
}
